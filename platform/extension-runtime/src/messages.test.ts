import { expect, test } from "vitest";
import type { ExtensionContext } from "./extension-context.ts";
import { Messages } from "./messages.ts";

test("nobody takes the port of another by naming it", async () => {
  const heard: unknown[] = [];
  const context = (number: number) =>
    ({
      number,
      listens: new Set(["runtime.onConnect"]),
      send: (kind: string, _: string, message: unknown) => {
        if (kind === "port-message") heard.push(message);
      },
    }) as unknown as ExtensionContext;
  const [opener, listener, intruder] = [context(1), context(2), context(3)] as const;
  const messages = new Messages();
  const connect = (from: ExtensionContext, portId: string) =>
    messages.connect(from, portId, "", "runtime.onConnect", {}, async () => [listener]);
  await connect(opener, "1");
  await connect(intruder, "1:1");
  await messages.post(intruder, "1:1", "of the intruder");
  await messages.post(opener, "1", "of its opener");
  expect(heard).toEqual(["of its opener"]);
});
