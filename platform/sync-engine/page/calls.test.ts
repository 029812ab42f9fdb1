import { expect, test, vi } from "vitest";
import { CallLine, type Line } from "./calls.ts";

test("a remote object that is awaited or written down is asked nothing", async () => {
  const postMessage = vi.fn();
  const { remote } = new CallLine({ postMessage } as unknown as Line);
  JSON.stringify({ remote: await remote });
  expect(postMessage).not.toHaveBeenCalled();
});

test("rows come over a line as they were read", async () => {
  const { port1, port2 } = new MessageChannel();
  const row = { id: "a", size: 5, note: null, bytes: new Uint8Array([0, 255]) };
  const results = [[], [row], [row, { ...row, id: "b" }]].map((rows) => ({ rows, changes: 0 }));
  const caller = new CallLine<{ read(index: number): object; told(result: object): object }>(port1);
  caller.serve({});
  const server = new CallLine(port2);
  server.serve({ read: (index: number) => results[index], told: (result: object) => result });
  for (const [index, result] of results.entries()) {
    expect(await caller.remote.read(index)).toEqual(result);
    expect(await caller.remote.told(result)).toEqual(result);
  }
  caller.close();
  server.close();
});
