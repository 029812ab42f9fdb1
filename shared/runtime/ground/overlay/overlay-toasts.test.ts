// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { type PanelAction, PanelContentKey, type PanelSpec } from "../../../types/overlay.ts";
import type { ToastMessage } from "../toasts/toast-store.ts";
import { createInlineOverlayBridge, type InlineOverlayBridge } from "./inline-overlay-bridge.ts";
import { OverlayToasts } from "./overlay-toasts.ts";

const panelId = "toast-host-panel";

let bridge: InlineOverlayBridge;
let toasts: OverlayToasts;
/** The panel as the page that draws it knows it. */
let panel: Partial<PanelSpec> | null;

beforeEach(() => {
  bridge = createInlineOverlayBridge();
  // getOverlayClient keeps its client per bridge, so a new bridge here gives every test a new
  // client.
  window.tovane = { overlay: bridge.shell };
  panel = null;
  bridge.host.onOpenPanel((spec) => {
    panel = spec;
  });
  bridge.host.onUpdatePanel((patch) => {
    // A patch may carry rise alone, so it is merged over what was opened.
    panel = { ...panel, ...patch } as PanelSpec;
  });
  bridge.host.onClosePanel(() => {
    panel = null;
  });
  toasts = new OverlayToasts();
});

afterEach(() => {
  // Must come before the bridge is taken away: close looks the client up again to close the panel
  // and stop watching the room.
  toasts.close();
  window.tovane = undefined;
});

const toast = (id: string, fields: Partial<ToastMessage> = {}): ToastMessage => ({
  id,
  message: id,
  type: "info",
  duration: 3000,
  ...fields,
});
const shown = () =>
  (panel?.contentProps?.toasts as ToastMessage[] | undefined)?.map(({ id }) => id);
const act = (action: PanelAction) => bridge.host.emit({ type: "panel:action", panelId, action });

test("holds all toasts in one panel that grows with them", () => {
  toasts.present(toast("a"));
  expect(panel).toMatchObject({
    contentKey: PanelContentKey.ToastHost,
    width: 396,
    height: 120,
    focusOnOpen: false,
  });
  toasts.present(toast("b"));
  toasts.present(toast("c"));
  // Three toasts remain, as the same id replaces the old one and goes last: 120 + 72 * 2 = 264.
  toasts.present(toast("a"));
  expect(panel).toMatchObject({ height: 264 });
  expect(shown()).toEqual(["b", "c", "a"]);

  act({ type: "dismiss", id: "c" });
  expect(shown()).toEqual(["b", "a"]);
  toasts.close();
  expect(panel).toBeNull();
});

test("makes room for a message box that grows, and keeps the size that was measured", () => {
  toasts.present(toast("a"));
  // Stands for a size measured where the panel is drawn. The resize sends a patch with rise alone,
  // so 187 survives; a full sync would put back 120.
  panel = { ...panel, height: 187 } as PanelSpec;
  window.dispatchEvent(new Event("resize"));
  expect(panel).toMatchObject({ height: 187 });
});

test("shows a sentence once, however often it comes, but each offer of its own", () => {
  // In the second round b pushes out a, which says the same. The undo and retry toasts count as
  // offers of their own, so those of both rounds stay.
  for (const id of ["a", "b"]) {
    toasts.present(toast(id, { message: "This needs a network connection." }));
    toasts.present(toast(`${id}-undo`, { message: "Deleted", onUndo: () => {} }));
    toasts.present(toast(`${id}-retry`, { message: "Not sent", isOwnOffer: true }));
  }
  expect(shown()).toEqual(["a-undo", "a-retry", "b", "b-undo", "b-retry"]);
});

test("runs the button that was clicked, once", () => {
  const onUndo = vi.fn();
  const onClick = vi.fn();
  toasts.present(toast("a", { type: "undo", onUndo }));
  toasts.present(toast("b", { actions: [{ id: "open", label: "Open", onClick }] }));
  // The first undo dismisses a, so the second click finds no toast and runs nothing.
  for (const [id, actionId] of [
    ["a", "undo"],
    ["a", "undo"],
    ["b", "open"],
  ]) {
    act({ type: "action", id, actionId });
  }
  expect([onUndo.mock.calls.length, onClick.mock.calls.length]).toEqual([1, 1]);
  expect(panel).toBeNull();
});

test("brings a toast back once whose panel was closed under it, and then with the next one", async () => {
  const closePanel = async () => {
    panel = null;
    bridge.host.emit({ type: "panel:close", panelId, reason: "dismiss" });
    // Lets the queued reopening run before the test looks at the panel.
    await Promise.resolve();
  };
  toasts.present(toast("a"));
  await closePanel();
  expect(shown()).toEqual(["a"]);
  // The one reopening is used up, so the panel stays closed until present allows another.
  await closePanel();
  expect(panel).toBeNull();
  toasts.present(toast("b"));
  expect(shown()).toEqual(["a", "b"]);
});

test("what Escape has closed comes back with the next one, for a minute", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const pressEscape = () => {
    panel = null;
    bridge.host.emit({ type: "panel:close", panelId, reason: "escape" });
  };
  toasts.present(toast("a", { type: "undo", onUndo() {} }));
  pressEscape();
  // Dismissing while the panel is closed and a is still kept must not open it again.
  toasts.dismiss("other");
  expect(panel).toBeNull();
  toasts.present(toast("b"));
  expect(shown()).toEqual(["a", "b"]);
  pressEscape();
  // One millisecond past the limit, so the next present drops a and b first.
  vi.advanceTimersByTime(60_001);
  toasts.present(toast("c"));
  expect(shown()).toEqual(["c"]);
});

test("leaves no panel behind when a close is answered late", () => {
  toasts.present(toast("a"));
  toasts.dismiss("a");
  toasts.present(toast("b"));
  bridge.host.emit({ type: "panel:close", panelId, reason: "request" });
  // The late answer has marked the panel closed though b is drawn. With no toasts left a close is
  // sent regardless, which removes it.
  toasts.dismiss("b");
  expect(panel).toBeNull();
});
