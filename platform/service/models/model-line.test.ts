import { afterEach, expect, test } from "vitest";
import { type ModelEndpoint, startModelEndpoint } from "../../../tests/helpers/model-endpoint.ts";

let endpoint: ModelEndpoint | undefined;
afterEach(() => endpoint?.close());

test("a model answers also where Node.js makes nobody a dispatcher", async () => {
  endpoint = await startModelEndpoint();
  const settings = { url: endpoint.url, key: null, name: null };
  // Node.js makes its own one for this.
  new Headers();
  const global = globalThis as Record<symbol, object | undefined>;
  const dispatcher =
    global[Symbol.for("undici.globalDispatcher.2")] ??
    global[Symbol.for("undici.globalDispatcher.1")];
  const closed = () => {
    throw new Error("For Node.js alone");
  };
  Object.defineProperty(dispatcher, "constructor", { value: closed, configurable: true });
  try {
    // The module of other tests may have made one.
    const anew = "./model-line.ts?anew";
    const { ModelLine }: typeof import("./model-line.ts") = await import(anew);
    const line = new ModelLine({ ...settings, transcriptionName: null, contextWindow: null });
    expect(await line.list()).toMatchObject([{ id: "small" }, { id: "large" }]);
  } finally {
    Reflect.deleteProperty(dispatcher ?? {}, "constructor");
  }
});
