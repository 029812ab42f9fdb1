// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { MenuPanel, OverlayEvent, PanelSpec } from "../../../types/overlay.ts";
import { createInlineOverlayBridge, type InlineOverlayBridge } from "./inline-overlay-bridge.ts";
import { getOverlayClient, OverlayClient } from "./overlay-client.ts";

const anchor = { x: 0, y: 0, width: 10, height: 10 };
const menu = (id: string): MenuPanel => ({ id, kind: "menu", anchor });

let bridge: InlineOverlayBridge;
let client: OverlayClient;
let drawn: PanelSpec[];
let events: OverlayEvent[];

beforeEach(() => {
  bridge = createInlineOverlayBridge();
  // Built directly instead of through getOverlayClient, so each test starts with no open panels
  // and adds no window listeners.
  client = new OverlayClient(bridge.shell);
  drawn = [];
  events = [];
  client.onEvent((event) => events.push(event));
});

afterEach(() => {
  vi.restoreAllMocks();
  window.tovane = undefined;
  window.host = undefined;
});

const connect = () => bridge.host.onOpenPanel((spec) => drawn.push(spec));
/**
 * Closes from the drawing side: the client learns of it by the event, not by its own closePanel.
 */
const close = (panelId: string) =>
  bridge.host.emit({ type: "panel:close", panelId, reason: "dismiss" });

test("keeps panels that nothing draws yet, unless they are closed before", async () => {
  const onNeed = vi.fn();
  bridge.onNeedHost(onNeed);
  await client.openPanel(menu("a"));
  await client.openPanel(menu("b"));
  await client.closePanel("a");
  expect(onNeed).toHaveBeenCalledTimes(2);
  expect(events).toEqual([{ type: "panel:close", panelId: "a", reason: "request" }]);

  // The host registers only now, so it gets just the panel still waiting; a was closed before
  // anything drew it.
  connect();
  expect(drawn).toEqual([menu("b")]);
});

test("opens its panels again, as they are now, for a page that has loaded again", async () => {
  connect();
  await client.openPanel(menu("a"));
  await client.openPanel(menu("b"));
  await client.openPanel(menu("c"));
  // Opening a again moves it to the end of the kept order, which becomes b, c, a.
  await client.openPanel(menu("a"));
  await client.updatePanel({ id: "b", kind: "menu", minWidth: 300 });
  // The kind differs from the menu that is kept, so the client passes this patch on without
  // merging it, and a comes back unchanged.
  await client.updatePanel({ id: "a", kind: "popover", sideOffset: 9 });
  close("c");

  drawn = [];
  bridge.host.emit({ type: "overlay:ready" });
  expect(drawn).toEqual([{ ...menu("b"), minWidth: 300 }, menu("a")]);

  await client.closeAll();
  drawn = [];
  bridge.host.emit({ type: "overlay:ready" });
  expect(drawn).toEqual([]);
});

test("shows no tooltip over a panel, nor after the user has gone on", async () => {
  const trigger = document.createElement("button");
  document.body.append(trigger);
  trigger.focus();
  vi.spyOn(document, "hasFocus").mockReturnValue(true);
  const mayOpen = (intent = client.captureTooltipIntent()) =>
    client.canOpenTooltip("focus", intent, trigger);

  // Captured before any panel opens, so that it can be shown again below as an outdated intent.
  const asked = client.captureTooltipIntent();
  expect(mayOpen(asked)).toBe(true);

  await client.openPanel(menu("a"));
  await client.openPanel({ id: "b", kind: "popover", anchor });
  // Leaves the keyboard where it is and must not block: tooltips are allowed again below while c
  // is still open.
  await client.openPanel({ id: "c", kind: "popover", anchor, focusOnOpen: false });
  close("a");
  expect(mayOpen()).toBe(false);
  close("b");
  // A repeated close finds b already gone from the interactive set, so the guard is told only
  // once.
  close("b");
  expect(mayOpen(asked)).toBe(false);
  expect(mayOpen()).toBe(true);

  client.suppressTooltipOpens();
  expect(mayOpen()).toBe(false);
  client.releaseTooltipPointerBlock();
  expect(mayOpen()).toBe(true);

  trigger.remove();
  expect(mayOpen()).toBe(false);
});

test("gives a client to every page but the one that draws panels for others", () => {
  const inPage = getOverlayClient();
  expect(inPage).not.toBeNull();
  expect(getOverlayClient()).toBe(inPage);

  window.host = { ...bridge.host, inline: false };
  expect(getOverlayClient()).toBeNull();

  // A shell bridge wins over window.host, and the client kept for the inline bridge is replaced
  // because its bridge differs.
  window.tovane = { overlay: bridge.shell };
  expect(getOverlayClient()).not.toBe(inPage);
});
