import type { Browser, CDPSession, Page } from "playwright-core";
import { serveGallery } from "../helpers/gallery.ts";
import type { Figure } from "./bench.ts";

/** Enough for the quickest one to be undisturbed by the rest of the machine. */
const runs = 15;

/** What a menu costs when it opens, and what it leaves behind. */
export async function measureMenus(browser: Browser): Promise<Figure[]> {
  const gallery = await serveGallery();
  const page = await browser.newPage();
  const devTools = await page.context().newCDPSession(page);
  try {
    // The functions below come compiled, with calls of a helper that the page does not have.
    await page.addInitScript("globalThis.__name = (value) => value");
    await page.goto(gallery.url);
    await devTools.send("Performance.enable");
    await openMenus(page, 10);
    const log = page.getByRole("log").locator("div");
    const before = await readMetrics(devTools);
    const linesBefore = await log.count();
    const frames = await openMenus(page, 100);
    const after = await readMetrics(devTools);
    // Each line that the gallery writes of its own accord is an element with a text.
    const logNodes = 2 * ((await log.count()) - linesBefore);
    const ours = await openingCost(page, devTools, "Long menu");
    const bare = await openingCost(page, devTools, "Bare long menu");
    return [
      { name: "Frames until a menu is painted", value: frames, limit: 2 },
      { name: "A menu of 200 entries to the bare primitive", value: ours / bare, limit: 1.5 },
      { name: "Nodes left by 100 menus", value: after.nodes - before.nodes - logNodes, limit: 0 },
      { name: "Listeners left by 100 menus", value: after.listeners - before.listeners, limit: 0 },
    ];
  } finally {
    await page.close();
    await gallery.close();
  }
}

/** Opens and closes a menu again and again; answers in which frame it usually appears. */
function openMenus(page: Page, times: number): Promise<number> {
  const button = page.getByRole("button", { name: "Menu", exact: true });
  return button.evaluate(async (element: HTMLElement, count) => {
    const frame = () => new Promise(requestAnimationFrame);
    const menu = () => document.querySelector('[role="menu"]');
    const frames: number[] = [];
    for (let opened = 0; opened < count; opened++) {
      let frameCount = 0;
      element.click();
      // Until it has its place it lies above the window.
      while ((menu()?.getBoundingClientRect().top ?? -1) < 0) {
        await frame();
        frameCount++;
      }
      frames.push(frameCount);
      document.body.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape", bubbles: true }));
      while (menu()) await frame();
    }
    return frames.sort((a, b) => a - b)[Math.floor(count / 2)] as number;
  }, times);
}

async function readMetrics(devTools: CDPSession) {
  await devTools.send("HeapProfiler.collectGarbage");
  const { metrics } = await devTools.send("Performance.getMetrics");
  const value = (name: string) => metrics.find((metric) => metric.name === name)?.value ?? 0;
  return {
    nodes: value("Nodes"),
    listeners: value("JSEventListeners"),
    busySeconds: value("ScriptDuration") + value("LayoutDuration") + value("RecalcStyleDuration"),
  };
}

/** The time that the page works until the menu is painted. */
async function openingCost(page: Page, devTools: CDPSession, name: string): Promise<number> {
  const costs: number[] = [];
  for (let run = 0; run < runs; run++) {
    await page.getByRole("button", { name, exact: true }).focus();
    const before = await readMetrics(devTools);
    await page.keyboard.press("Enter");
    await page.evaluate(
      () => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve))),
    );
    const after = await readMetrics(devTools);
    costs.push(after.busySeconds - before.busySeconds);
    await page.keyboard.press("Escape");
    await page.getByRole("menu").waitFor({ state: "detached" });
  }
  return Math.min(...costs);
}
