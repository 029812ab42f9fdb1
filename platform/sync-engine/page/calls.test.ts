import { expect, test, vi } from "vitest";
import { CallLine, type Line } from "./calls.ts";

test("a remote object that is awaited or written down is asked nothing", async () => {
  const postMessage = vi.fn();
  const { remote } = new CallLine({ postMessage } as unknown as Line);
  JSON.stringify({ remote: await remote });
  expect(postMessage).not.toHaveBeenCalled();
});
