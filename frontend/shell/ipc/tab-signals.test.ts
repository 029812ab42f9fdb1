// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { argumentsOf, servingShell } from "../testing.ts";

/**
 * Opens a window with one tab of each kind: "site" is put straight into the map of browser tabs,
 * and "app" is made through the bridge as a page would do it.
 */
async function openWindow() {
  const { host, openWindow } = servingShell();
  const opened = await openWindow();
  const { shellWindow, tovane, window } = opened;
  const view = host.windows.createView(window, { role: "guest" });
  shellWindow.browserTabs.views.set("site", view);
  await tovane.app.createView({ tabId: "app", url: "https://app.example/" });
  return { ...opened, host, view };
}

test("views are pictured wherever they lie, and what can't be says why", async () => {
  const { host, tovane, view, window } = await openWindow();
  const { debug, snapshots } = tovane;
  view.setBounds({ x: 0, y: 0, width: 300, height: 200 });
  const size = { width: 1280, height: 800 };
  expect(await snapshots.captureAppTab("app")).toMatchObject({
    ...size,
    dataUrl: expect.stringMatching(/^data:image\/png;base64,./),
    capturedAt: host.clock.now,
  });
  expect(await debug.captureView("app")).toMatchObject(size);
  expect(await snapshots.captureBrowserTab("site")).toMatchObject({ width: 300, height: 200 });
  // The id exists, but as an app's tab, and each channel finds its own kind only.
  expect(await snapshots.captureBrowserTab("app")).toBeNull();
  expect((await debug.listViews()).map(({ kind, tabId }) => [kind, tabId])).toEqual([
    ["browser", "site"],
    ["app", "app"],
  ]);

  const { width, height } = window.getContentBounds();
  expect(await snapshots.captureShell()).toMatchObject({ width, height: height - 44 });
  // Every side needs correcting: only 100 of the 400 in width are left, the top of -5 moves to 0,
  // and 50.5 is rounded down to 50.
  const corner = { x: width - 100, y: -5, width: 400, height: 50.5 };
  expect(await snapshots.captureShell(corner)).toMatchObject({
    ...{ width: 100, height: 50 },
    area: { x: 1 - 100 / width, y: 0, width: 100 / width, height: 50 / height },
  });
  // The page was pictured without a crop; the area alone tells where the part lies.
  expect(argumentsOf(host, "capturePage").at(-1)).toEqual([]);

  // This picture never arrives, so only the time limit can end the capture. Both requests are made
  // before the clock moves, as awaiting one first would hang the test.
  vi.spyOn(view.page, "capturePage").mockReturnValue(new Promise(() => {}));
  const hanging = [debug.captureView("site"), snapshots.captureBrowserTab("site")];
  host.clock.advance(10_000);
  expect(await Promise.all(hanging)).toEqual([
    { error: "capture failed for tabId site (kind=browser): capture timeout" },
    null,
  ]);
  expect(await debug.captureView("")).toEqual({ error: "tabId required" });
  expect(await debug.captureView("none")).toEqual({ error: expect.stringContaining("listViews") });
});

test("a picture for the agent is taken while passwords are covered, in the pages of apps too, and of no page of the program", async () => {
  const { host, tovane, view } = await openWindow();
  const { snapshots } = tovane;
  const steps: [isCovered: boolean, pictures: number][] = [];
  // Notes each covering or uncovering script along with the number of pictures taken by then.
  // Other scripts don't match the pattern and are passed over.
  host.answers.script = (_, code) => {
    const [, isCovered] = /text-security.*, (true|false)\)/s.exec(code) ?? [];
    if (isCovered) steps.push([isCovered === "true", argumentsOf(host, "capturePage").length]);
  };
  await snapshots.captureAppTab("app", true);
  await snapshots.captureBrowserTab("site", true);
  // Each picture falls between its two scripts: the count goes from 0 to 1 for the app and from 1
  // to 2 for the site.
  expect(steps).toEqual([
    [true, 0],
    [false, 1],
    [true, 1],
    [false, 2],
  ]);

  view.setBounds({ x: 0, y: 0, width: 300, height: 200 });
  // This address counts as one of the program's own pages, which is refused only when secrets are
  // to be covered.
  await view.page.loadURL("http://localhost:5173/dev/inbox");
  expect(await snapshots.captureBrowserTab("site", true)).toBeNull();
  expect(await snapshots.captureBrowserTab("site")).not.toBeNull();
});

test("the signs of life of a browser tab, for which the processes are read once", async () => {
  const { host, shellWindow, tovane, view } = await openWindow();
  const { memory, tabLifecycle, tabSignals } = tovane;
  const read = () => argumentsOf(host, "getMetrics").length;
  // The ending is matched in any case and may be followed by a query, but not by a slash. A blob
  // address is not one that could be loaded again later.
  for (const [url, isPdf, hasValidCommittedUrl] of [
    ["https://a.example/paper.PDF?page=2", true, true],
    ["https://a.example/paper.pdf/", false, true],
    ["blob:https://a.example/1", false, false],
  ] as const) {
    await view.page.loadURL(url);
    const signals = { isPdf, hasValidCommittedUrl, workingSetKB: 100_000 };
    expect(await tabSignals.sample("site")).toMatchObject(signals);
  }
  await view.page.loadURL("https://a.example/register");
  // The address looks ordinary, but the page came from a posted form, so loading it anew would not
  // bring it back.
  vi.spyOn(view.page, "isPosted").mockReturnValue(true);
  expect(await tabSignals.sample("site")).toMatchObject({ hasValidCommittedUrl: false });
  expect(await tabSignals.sample("app")).toBeNull();
  const { appMetrics } = await memory.sample();
  expect(appMetrics[0]).toMatchObject({ pid: process.pid, memory: { workingSetSize: 100_000 } });
  // Four samples of "site" and one of memory share a single reading, because the clock has not
  // moved.
  expect(read()).toBe(1);
  // At exactly 750 milliseconds the reading is already too old.
  host.clock.advance(750);
  await memory.sample();
  expect(read()).toBe(2);

  // Unfreezing has the window reapply the tab's state, so the tab must be placed and shown first
  // for the throttling to be lifted.
  shellWindow.browserTabs.resize("site", view.getBounds());
  shellWindow.browserTabs.showView("site");
  expect(await tabLifecycle.freeze("site")).toBe(true);
  expect(argumentsOf(host, "setBackgroundThrottling").at(-1)).toEqual([true]);
  expect(await tabLifecycle.unfreeze("site")).toBe(true);
  expect(argumentsOf(host, "setBackgroundThrottling").at(-1)).toEqual([false]);
  expect(view.page.isAudioMuted()).toBe(false);
  // Only browser tabs can be frozen, so the app's id finds nothing.
  expect(await tabLifecycle.freeze("app")).toBe(false);
});
