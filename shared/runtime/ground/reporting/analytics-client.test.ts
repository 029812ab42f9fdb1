// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from "vitest";
import * as sdk from "#platform/analytics/sdk.ts";
import { installMemoryBridge } from "../../platforms/bridge/memory-bridge.ts";
import { MemoryRuntimeErrors } from "../../platforms/bridge/memory-runtime-errors.ts";
import { createAnalyticsClient } from "./analytics-client.ts";

const options = { token: "key", host: "https://analytics.test", importSdk: async () => sdk };
/**
 * setImmediate runs after the pending microtasks, so the import, the start and the emptying of the
 * queue are over by then.
 */
const loaded = () => new Promise((resolve) => setImmediate(resolve));

// The SDK module records into one array that all tests share, so it is emptied in place.
beforeEach(() => void sdk.calls.splice(0));

test("loads no code without a token", async () => {
  const importSdk = vi.fn(options.importSdk);
  createAnalyticsClient({ ...options, token: "", importSdk }).capture("a");
  await loaded();
  expect(importSdk).not.toHaveBeenCalled();
});

test("hands on early calls in their order, after the page view", async () => {
  const analytics = createAnalyticsClient(options);
  analytics.identify("anna");
  analytics.capture("a", { n: 1 });
  await loaded();
  // The SDK is loaded by now, so this call goes straight through and lands behind those that had
  // waited.
  analytics.reset();
  expect(sdk.calls).toMatchObject([
    ["start", "key", { host: options.host, recording: { maskAllInputs: true } }],
    ["capture", "$pageview"],
    ["identify", "anna"],
    ["capture", "a", { n: 1 }],
    ["reset"],
  ]);
});

test("troubles nobody with an SDK that is blocked, or fails", async () => {
  const fail = () => {
    throw new Error("blocked");
  };
  // Here loading succeeds and only the later reset throws. The other client already fails at the
  // import and ends up with the silent one.
  const failing = { start: () => ({ ...sdk.start("", {} as never), reset: fail }) };
  const clients = [async () => fail(), async () => failing].map((importSdk) =>
    createAnalyticsClient({ ...options, importSdk }),
  );
  await loaded();
  for (const client of clients) expect(() => client.reset()).not.toThrow();
});

// The first payload has no err, so the error keeps the name "Error" and the source becomes
// "unknown". The second has an err with neither name nor message, so both fall back, and its
// context is spread into the properties.
test.each([
  [{ message: "m" }, { name: "Error", message: "m" }, { ext_source: "unknown", ext_message: "m" }],
  [
    { source: "s", err: { stack: "at x" }, context: { id: 1 } },
    { name: "ExtensionRuntimeError", message: "extension-runtime error", stack: "at x" },
    { ext_source: "s", ext_message: "", id: 1 },
  ],
])("reports the extension error %j", async (payload, error, properties) => {
  const { runtimeErrors } = installMemoryBridge({ runtimeErrors: new MemoryRuntimeErrors() });
  // Creating the client is what subscribes to the errors, so it has to precede the send. The
  // report then waits in the queue until the SDK is there.
  createAnalyticsClient(options);
  runtimeErrors.errors.send(payload);
  await loaded();
  expect(sdk.calls.at(-1)).toEqual([
    "captureException",
    expect.objectContaining(error),
    properties,
  ]);
});
