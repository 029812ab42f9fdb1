// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { PanelSpec } from "../../../types/overlay.ts";
import {
  createInlineOverlayBridge,
  type InlineOverlayBridge,
} from "../../ground/overlay/inline-overlay-bridge.ts";
import { testRuntime } from "../../testing.ts";
import { SupportMessenger } from "./support-messenger.ts";

let bridge: InlineOverlayBridge;
/** As the page that draws them knows them. */
const open = new Map<string, PanelSpec>();
const openId = () => [...open.keys()].join();

beforeEach(() => {
  vi.useFakeTimers();
  bridge = createInlineOverlayBridge();
  window.tovane = { overlay: bridge.shell };
  bridge.host.onOpenPanel((spec) => open.set(spec.id, spec));
  bridge.host.onClosePanel(({ panelId }) => open.delete(panelId));
});
afterEach(() => {
  open.clear();
  window.tovane = undefined;
  vi.useRealTimers();
});

function start(appId?: string) {
  const session = { user: { id: "anna", email: "a@b.test" } };
  const syncStatus = { connected: true };
  const runtime = testRuntime({ session, syncStatus });
  const fetchToken = vi.spyOn(runtime.api.rpc, "get");
  fetchToken.mockImplementation(async () => Response.json({ token: "jwt" }));
  const messenger = new SupportMessenger(runtime, appId);
  return { messenger, fetchToken, syncStatus, utils: runtime.utils };
}

/** Once the panel is open, it may go on to show something. */
async function showing(isShown: Promise<boolean>) {
  await vi.advanceTimersByTimeAsync(0);
  bridge.host.emit({ type: "panel:layout", panelId: openId(), width: 1, height: 1 });
  return isShown;
}

test.each(["Your_App-ID", "yourappid", "TEST", "undefined", "abcd", "ab.cde", ""])(
  "a build with the app id %j has no messenger",
  async (appId) => {
    const { messenger, fetchToken } = start(appId);
    expect([await messenger.show(), fetchToken.mock.calls]).toEqual([false, []]);
  },
);

test("each request replaces the open panel, until the user hides it or leaves", async () => {
  const { messenger, fetchToken } = start();
  const first = messenger.show();
  await vi.advanceTimersByTimeAsync(0);
  const firstId = openId();
  const identity = { userId: "anna", name: "a@b.test", userJwt: "jwt" };
  expect(open.get(firstId)?.contentProps).toMatchObject({ ...identity, action: "showMessages" });
  expect(await showing(messenger.show("7"))).toBe(true);
  expect(await first).toBe(true);
  expect(openId()).not.toBe(firstId);
  const view = { action: "showConversation", conversationId: "7" };
  expect(open.get(openId())?.contentProps).toMatchObject(view);

  await vi.advanceTimersByTimeAsync(60_000);
  bridge.host.emit({ type: "panel:action", panelId: openId(), action: { type: "close" } });
  expect(open.size).toBe(0);
  expect(fetchToken).toHaveBeenCalledTimes(1);
  // By then the token has run out.
  await vi.advanceTimersByTimeAsync(3_600_000);
  await showing(messenger.show());
  expect([open.size, fetchToken.mock.calls.length]).toEqual([1, 2]);
  messenger.close();
  expect(open.size).toBe(0);
});

test("one that does not show is closed after ten seconds", async () => {
  const isShown = start().messenger.show();
  await vi.advanceTimersByTimeAsync(9_999);
  expect(open.size).toBe(1);
  await vi.advanceTimersByTimeAsync(1);
  expect([open.size, await isShown]).toEqual([0, false]);
});

test.each(["network", "service"])(
  "without a %s nobody waits for one, even who had it open before",
  async (missing) => {
    const { messenger, fetchToken, syncStatus, utils } = start();
    await showing(messenger.show());
    vi.spyOn(utils, "isOnline").mockReturnValue(missing !== "network");
    syncStatus.connected = missing !== "service";
    vi.spyOn(console, "warn").mockImplementationOnce(() => {});
    fetchToken.mockRejectedValueOnce(new TypeError("Failed to fetch"));
    expect(await messenger.show()).toBe(false);
  },
);

test("a late token opens nothing for the next user", async () => {
  const { messenger } = start();
  const isShown = messenger.show();
  messenger.close();
  expect([await isShown, open.size]).toEqual([true, 0]);
});
