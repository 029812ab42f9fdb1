import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { networkInterfaces } from "node:os";
import { afterEach, expect, onTestFinished, test } from "vitest";
import { type ModelEndpoint, startModelEndpoint } from "../../../tests/helpers/model-endpoint.ts";
import { failureOf } from "./model-failure.ts";
import { ModelLine } from "./model-line.ts";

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

const addresses = Object.values(networkInterfaces()).flatMap((each) => each ?? []);
const hasSixth = addresses.some(({ address }) => address === "::1");

test.runIf(hasSixth)(
  "who listens at ::1 beside a model of this machine hears nothing",
  async () => {
    endpoint = await startModelEndpoint();
    const { port } = new URL(endpoint.url);
    const heard: unknown[] = [];
    const stranger = createServer((request) => heard.push(request.url)).listen(Number(port), "::1");
    onTestFinished(() => void stranger.close());
    await new Promise((resolve) => stranger.once("listening", resolve));
    const settings = { key: null, name: null, transcriptionName: null, contextWindow: null };
    const line = new ModelLine({
      ...settings,
      url: endpoint.url.replace("127.0.0.1", "localhost"),
    });
    expect(await line.list()).toMatchObject([{ id: "small" }, { id: "large" }]);
    expect(heard).toEqual([]);
  },
);

test("an endpoint leads no question elsewhere, and who runs the service learns the address", async () => {
  const asked: unknown[] = [];
  const target = "https://models.example/v1";
  const server = createServer(({ url = "" }, response) => {
    asked.push(url);
    const isRecording = url.includes("audio");
    // A dictation would be asked anew as an ordinary page.
    const headers = { Location: isRecording ? "/dev/inbox" : url.replace("/old", target) };
    response.writeHead(isRecording ? 302 : 308, headers).end();
  }).listen(0, "127.0.0.1");
  onTestFinished(() => void server.close());
  await new Promise((resolve) => server.once("listening", resolve));
  const host = `127.0.0.1:${(server.address() as AddressInfo).port}`;
  const names = { name: null, transcriptionName: null, contextWindow: null };
  const settings = { url: `http://${host}/old`, key: null, ...names };
  const line = new ModelLine(settings);
  const failures = [
    await line.transcribe("ear", new File(["a"], "a.webm")).catch((error) => error),
    await line.list().catch((error) => error),
  ];
  expect(failures.map((error) => failureOf(error, "small", settings).text)).toEqual([
    expect.stringContaining(`leads to http://${host}/dev/inbox. `),
    expect.stringContaining(`leads to ${target}. `),
  ]);
  expect(asked).toEqual(["/old/audio/transcriptions", "/old/models"]);
});
