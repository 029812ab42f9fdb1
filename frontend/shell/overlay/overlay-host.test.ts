// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import type { View } from "#platform/desktop/contract.ts";
import type { OverlayEvent, PanelSpec } from "#shared/types/overlay.ts";
import type { OverlayHostBridge } from "#shared/types/overlay-host.ts";
import { installOverlayBridge } from "../bridge/overlay-bridge.ts";
import { argumentsOf, printedLines, servingShell, settle } from "../testing.ts";

const anchor = { x: 10, y: 10, width: 20, height: 20 };
const menu: PanelSpec = { id: "menu", kind: "menu", anchor };
const dialog: PanelSpec = { id: "dialog", kind: "modal" };
const tooltip: PanelSpec = { id: "tip", kind: "tooltip", anchor, text: "Archive" };
const toast: PanelSpec = {
  ...{ id: "toast", kind: "widget", width: 396, height: 120 },
  ...{ focusOnOpen: false, preserveFocusOnInteraction: true },
};
const strip: PanelSpec = { id: "strip", kind: "widget", x: 0, y: 40, width: 10, height: 400 };
const size = { width: 800, height: 600 };

/** A window with panels, whose page mounts each at once while it `answers`. */
async function openWindow({ answers = true } = {}) {
  const { host, openWindow } = servingShell();
  const { shellWindow, transport, window } = await openWindow({ bounds: { x: 0, y: 0, ...size } });
  window.show();
  const page = { answers, opened: [] as string[], bridge: null as OverlayHostBridge | null };
  const events: OverlayEvent[] = [];
  transport.listen("overlay:event", (_, event) => events.push(event as OverlayEvent));
  shellWindow.overlays.ensureHost();
  const view = window.content.children[0] as View;

  const start = () => {
    const exposed = {} as { host: OverlayHostBridge };
    const expose = (name: string, value: unknown) => Object.assign(exposed, { [name]: value });
    installOverlayBridge({ transport: host.transportOf(view.page), expose }, { platform: "linux" });
    const bridge = exposed.host;
    page.bridge = bridge;
    bridge.onOpenPanel(({ id }) => {
      page.opened.push(id);
      if (page.answers) bridge.emit({ type: "panel:opened", panelId: id });
    });
    bridge.emit({ type: "overlay:ready" });
  };
  view.page.on("did-finish-load", start);
  await settle();

  const ask = (operation: string, payload: object) =>
    transport.request(`overlay:${operation}`, payload);
  const open = async (spec: PanelSpec) => {
    void ask("openPanel", spec);
    await settle();
  };
  const close = (panelId: string, reason?: string) => ask("closePanel", { panelId, reason });
  const bounds = () => Object.values(view.getBounds());
  const moves = () => argumentsOf(host, "setBounds").length;
  const owner = () => {
    const focused = host.windows.focusedPage();
    return focused === view.page ? "panels" : focused === window.page ? "client" : focused;
  };
  return { host, shellWindow, window, view, page, events, open, close, ask, bounds, moves, owner };
}

test("a menu gets window and keyboard once it is mounted, and both go with it", async () => {
  const { page, open, close, bounds, owner, window } = await openWindow({ answers: false });
  expect([bounds(), window.content.children]).toEqual([[0, 0, 0, 0], expect.anything()]);
  await open(menu);
  expect([page.opened, bounds(), owner()]).toEqual([["menu"], [0, 0, 0, 0], "client"]);
  page.bridge?.emit({ type: "panel:opened", panelId: "menu" });
  await settle();
  expect([bounds(), owner()]).toEqual([[0, 0, 800, 600], "panels"]);

  await close("menu");
  expect([bounds(), owner(), window.content.children]).toEqual([[0, 0, 0, 0], "client", []]);
});

test("a menu that is never mounted leaves all as it was, and its page begins anew", async () => {
  const lines = printedLines();
  const { host, page, events, open, bounds } = await openWindow({ answers: false });
  await open(tooltip);
  const before = bounds();
  await open(menu);
  host.clock.advance(250);
  page.answers = true;
  await settle();
  await settle();
  expect(lines).toEqual(["[overlay-host] openPanel ack timed out menu menu"]);
  expect([bounds(), argumentsOf(host, "reloadIgnoringCache")]).toEqual([before, [[]]]);
  // Only what is still open comes again.
  expect(page.opened).toEqual(["tip", "menu", "tip"]);
  expect(events.at(-1)).toEqual({ type: "overlay:ready" });
});

test.each([
  ["nothing else", []],
  ["the strip of the divider", [strip]],
])(
  "beside %s the view moves once from a tooltip to a menu, and not at all to the dialog that follows",
  async (_name, others) => {
    const { host, page, open, bounds, moves, owner } = await openWindow();
    for (const other of others) await open(other);
    const rest = bounds();
    await open(tooltip);
    const before = moves();
    await open(menu);
    expect([moves() - before, bounds()]).toEqual([1, [0, 0, 800, 600]]);
    await open(tooltip);
    expect(page.opened.slice(others.length)).toEqual(["tip", "menu"]);

    page.bridge?.emit({ type: "panel:close", panelId: "menu", reason: "select" });
    expect(owner()).toBe("panels");
    await open(dialog);
    host.clock.advance(200);
    expect([moves() - before, owner()]).toEqual([1, "panels"]);
    page.bridge?.emit({ type: "panel:close", panelId: "dialog", reason: "escape" });
    expect([bounds(), owner()]).toEqual([rest, "client"]);
  },
);

test("a menu's entry can end the program", async () => {
  const { host, page, window, open } = await openWindow();
  await open(menu);
  page.bridge?.emit({ type: "panel:close", panelId: "menu", reason: "select" });
  host.app.quit();
  expect(window.isDestroyed()).toBe(true);
});

test.each(["nothing follows", "the window loses the keyboard"])(
  "after a choice the client gets the keyboard back when %s",
  async (end) => {
    const { host, page, window, open, bounds, owner } = await openWindow();
    await open(menu);
    page.bridge?.emit({ type: "panel:close", panelId: "menu", reason: "select" });
    if (end === "nothing follows") host.clock.advance(200);
    else {
      window.blur();
      window.focus();
    }
    expect([bounds(), owner()]).toEqual([[0, 0, 0, 0], "client"]);
  },
);

test("the keyboard goes back to the page that it came from", async () => {
  const { shellWindow, view, page, open, close, owner } = await openWindow();
  shellWindow.appTabs.createView({ tabId: "a" });
  shellWindow.appTabs.resize("a", { x: 0, y: 0, width: 400, height: 300 });
  shellWindow.appTabs.showView("a");
  const app = shellWindow.appTabs.views.get("a") as View;
  app.page.focus();
  await open(toast);
  expect(owner()).toBe(app.page);
  // A press on the toast has taken it.
  view.page.focus();
  page.bridge?.emit({ type: "panel:yield-focus", panelId: "toast" });
  expect(owner()).toBe(app.page);

  await open(menu);
  shellWindow.window.page.focus();
  await close("menu");
  expect(owner()).toBe("client");
});

test("a press on panels that have closed is for the client, however late it is told of", async () => {
  const { host, view, page, open, close, owner } = await openWindow();
  await open(dialog);
  await close("dialog");
  host.fire(view.page, "mouse-down");
  await open(menu);
  expect(owner()).toBe("panels");
  await close("menu");
  view.page.focus();
  page.bridge?.emit({ type: "panel:press", x: 1, y: 1, isLate: true });
  expect(owner()).toBe("client");
});

test("a press that panels took which had just closed leads to what lies below them", async () => {
  const { shellWindow, view, page, open, close, owner } = await openWindow();
  shellWindow.appTabs.createView({ tabId: "a" });
  shellWindow.appTabs.resize("a", { x: 0, y: 0, width: 400, height: 300 });
  shellWindow.appTabs.showView("a");
  const { page: app } = shellWindow.appTabs.views.get("a") as View;
  app.focus();
  for (const [x, expected] of [
    [600, "client"],
    [200, app],
  ] as const) {
    await open(menu);
    await close("menu");
    view.page.focus();
    page.bridge?.emit({ type: "panel:press", x, y: 100, isLate: true });
    expect(owner()).toBe(expected);
  }
});

test("what is open comes back in a page that was loaded anew, with the bounds of its view", async () => {
  const { host, view, page, open, bounds } = await openWindow();
  await open(toast);
  await open(dialog);
  view.page.reload();
  await settle();
  expect(page.opened).toEqual(["toast", "dialog", "toast", "dialog"]);
  expect(bounds()).toEqual([0, 0, 800, 600]);
  const sent = argumentsOf(host, "send").filter(([channel]) => channel === "overlay:hostBounds");
  expect(sent.at(-1)?.[1]).toMatchObject({ view: size, window: size });
});

test("a lost page takes its panels along, and comes back after growing pauses", async () => {
  printedLines();
  const { host, view, page, events, open, bounds, owner } = await openWindow();
  await open(dialog);
  const crash = () =>
    host.fire(view.page, "render-process-gone", { reason: "crashed", exitCode: 5 });
  crash();
  expect(events.at(-1)).toEqual({ type: "panel:close", panelId: "dialog", reason: "dismiss" });
  expect([bounds(), owner()]).toEqual([[0, 0, 0, 0], "client"]);
  const loads = () => argumentsOf(host, "loadURL").filter(([url]) => /overlay/.test(String(url)));
  crash();
  host.clock.advance(499);
  expect(loads()).toHaveLength(1);
  host.clock.advance(1);
  expect(loads()).toHaveLength(2);
  await settle();
  await open(menu);
  expect(page.opened).toEqual(["dialog", "menu"]);

  host.fire(view.page, "unresponsive");
  host.clock.advance(4999);
  host.fire(view.page, "responsive");
  host.clock.advance(5000);
  expect(bounds()).toEqual([0, 0, 800, 600]);
  host.fire(view.page, "unresponsive");
  host.clock.advance(5000);
  expect(bounds()).toEqual([0, 0, 0, 0]);
});

test.each([
  ["http://localhost:5173/overlay/index.html", true],
  ["http://localhost:5173/index.html", false],
  ["http://localhost:5173@evil.example/overlay/index.html", false],
  ["http://localhost:1/overlay/index.html", false],
])("the page of the panels may go to %s: %s", async (url, isAllowed) => {
  const { host, view } = await openWindow();
  const prevent = vi.fn();
  host.fire(view.page, "will-navigate", url, prevent);
  expect(prevent).toHaveBeenCalledTimes(isAllowed ? 0 : 1);
});
