import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { expect, onTestFinished, test } from "vitest";
import type { WebContents } from "#platform/desktop/contract.ts";
import { NetworkLog } from "./network-log.ts";

test("a page that loads a lot fills no memory with it while its requests are recorded", async () => {
  setFlagsFromString("--expose_gc");
  const collect: () => void = runInNewContext("gc");
  const log = new NetworkLog();
  onTestFinished(() => log.end());
  let tell = (_method: string, _params: object) => {};
  const bytes = Buffer.from(`http://a.example/${"a".repeat(1_000_000)}`);
  /** In memory of its own, as what comes from Chromium. */
  const longText = () => bytes.toString("latin1");
  const page = {
    debugger: {
      on(listener: typeof tell) {
        tell = listener;
      },
      send: async () => ({ body: longText() }),
    },
  };
  log.follow(page as unknown as WebContents);
  log.record();
  collect();
  const before = process.memoryUsage().heapUsed;
  for (let requestId = 0; requestId < 100; requestId++) {
    const request = { method: "GET", url: longText(), headers: {} };
    tell("Network.requestWillBeSent", { requestId, timestamp: 0, type: "XHR", request });
    tell("Network.loadingFinished", { requestId, timestamp: 1, encodedDataLength: 1 });
    await new Promise(setImmediate);
  }
  collect();
  expect(process.memoryUsage().heapUsed - before).toBeLessThan(50_000_000);
  expect(log.all.at(-1)?.responseBody).toHaveLength(20_000);
});
