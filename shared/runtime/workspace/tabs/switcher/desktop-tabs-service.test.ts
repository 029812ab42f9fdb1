// @vitest-environment happy-dom
import { expect, onTestFinished, test, vi } from "vitest";
import { startStrip } from "../../panes/testing.ts";
import { DesktopTabsService } from "./desktop-tabs-service.ts";

// Whether a native view or the window is photographed shows in which camera mock was called. The
// camera answers one fixed image, so a null can only come from the service's own checks.
test("a page is pictured by itself, all else out of the window, and only while it shows", async () => {
  const { runtime, tabs, id } = startStrip("AB");
  const image = { dataUrl: "data:,", width: 4, height: 3, capturedAt: 1 };
  const camera = {
    captureBrowserTab: vi.fn(async () => image),
    captureAppTab: vi.fn(async () => image),
    captureShell: vi.fn(async () => ({ ...image, area: { x: 0, y: 0, width: 1, height: 1 } })),
  };
  // The service imports this module only when it has a picture, so the spies must stand before the
  // first screenshot. Both hand their input through, which keeps the uri recognisable.
  const pictures = await import("./tab-pictures.ts");
  const cutOut = vi.spyOn(pictures, "cutOut").mockImplementation(async (picture) => picture);
  const toCard = vi.spyOn(pictures, "scaleToCard").mockImplementation(async (card) => card);
  onTestFinished(() => {
    cutOut.mockRestore();
    toCard.mockRestore();
  });
  const service = new DesktopTabsService(runtime, camera);
  // The snapshot cache reaches takeScreenshot and findTab through runtime.tabs, so forceLastFrame
  // would ask another service without this.
  Object.assign(runtime, { tabs: service });
  const element = document.createElement("div");
  vi.spyOn(element, "getBoundingClientRect").mockReturnValue(new DOMRect(10.5, -2, 300.5, 200));
  // Both tabs get an element, so the null for B below comes from its being hidden, not from
  // missing content.
  for (const tab of tabs.tabs) runtime.browser.registerTabContentElement(tab.id, () => element);

  tabs.setActiveTab(id("A"));
  expect(await service.takeScreenshot(id("A"))).toMatchObject({ uri: "data:,", width: 4 });
  // The left edge 10.5 is floored to 10, the top -2 is raised to 0, and the width 300.5 is rounded
  // up to 301.
  expect(camera.captureShell.mock.calls).toEqual([[{ x: 10, y: 0, width: 301, height: 200 }]]);
  expect(await service.takeScreenshot(id("B"))).toBeNull();

  // Before it rests, only what can be pictured out of sight is.
  const last = { uri: "data:,last", width: 4, height: 3, capturedAt: 0 };
  service.snapshots.set(id("B"), last);
  tabs.openBrowserTab({ browserTabId: "page", url: "https://a.test/" });
  tabs.setActiveTab(id("A"));
  expect(await service.snapshots.forceLastFrame("page")).toMatchObject({ uri: "data:," });
  expect(await service.snapshots.forceLastFrame(id("B"))).toBe(last);
  expect(camera.captureShell).toHaveBeenCalledTimes(1);
  expect(camera.captureBrowserTab.mock.calls).toEqual([["page", false]]);
});

test("what the agent sees of the client has no secrets in it", async () => {
  const { runtime, tabs, id } = startStrip("A");
  const element = document.createElement("div");
  element.innerHTML = '<p data-secret="">Tr0ub4dor</p>';
  // The property is Chromium's own, so the document of a test drops it.
  const style = new Map<string, string>();
  // Both functions are called on the map itself, so they write to it and delete from it as a style
  // would.
  Object.assign(style, { setProperty: style.set, removeProperty: style.delete });
  Object.defineProperty(element.firstElementChild, "style", { value: style });
  const pictured: object[] = [];
  const captureShell = async () => {
    pictured.push(Object.fromEntries(style));
    return null;
  };
  const service = new DesktopTabsService(runtime, { captureShell } as never);
  Object.assign(runtime, { tabs: service });
  vi.spyOn(element, "getBoundingClientRect").mockReturnValue(new DOMRect(0, 0, 300, 200));
  runtime.browser.registerTabContentElement(id("A"), () => element);
  tabs.setActiveTab(id("A"));

  await service.takeScreenshot(id("A"), true);
  await service.takeScreenshot(id("A"));
  // The second, empty entry proves two things: the cover is gone after the first picture, and
  // without the flag none is put on.
  expect(pictured).toEqual([{ "-webkit-text-security": "disc" }, {}]);
});
