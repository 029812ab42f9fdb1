import type { Page } from "playwright-core";
import { signIn } from "#platform/service/sync/testing.ts";
import { ask } from "#platform/service/test-requests.ts";
import { send } from "../journeys/thread-pane.ts";
import type { Figure } from "./bench.ts";
import { openProfile } from "./browser-profile.ts";
import { median } from "./median.ts";

const rounds = 11;
const savedFiles = 50;

/** How soon the page of a running app shows in its tab, and how often it loads again while the agent writes. */
export async function measureAppTab(url: string): Promise<Figure[]> {
  const user = await signIn(url, "app-builder");
  const profile = await openProfile(url);
  try {
    const page = await profile.openAs("app-builder");
    await send(page, "Create an app for me that collects good ideas");
    const link = page.getByRole("link", { name: "collects good ideas" });
    await link.click();
    const frame = page.locator("iframe[title='App preview'][aria-hidden=false]");
    await frame.waitFor();
    const [alone] = await Promise.all([
      profile.context.waitForEvent("page"),
      page.getByRole("button", { name: "Open in browser" }).click(),
    ]);
    await alone.waitForLoadState();

    const ratios: number[] = [];
    while (ratios.length < rounds) {
      await alone.bringToFront();
      const loadMs = await loadTime(alone);
      await page.bringToFront();
      await page.getByRole("button", { name: "Close tab" }).click();
      await frame.waitFor({ state: "detached" });
      await page.waitForTimeout(500);
      await page.evaluate(noteFirstPage);
      await link.click();
      await frame.waitFor();
      const shownMs = await page.evaluate(() => Reflect.get(window, "pageShownAfter") as number);
      ratios.push(shownMs / loadMs);
    }
    await alone.close();

    const [, appId] = /app\/([\w-]+)/.exec((await link.getAttribute("href")) ?? "") ?? [];
    let loads = 0;
    page.on("framenavigated", () => loads++);
    const write = `POST /spaces/${user.spaceId}/containers/${appId}/write`;
    await Promise.all(
      Array.from({ length: savedFiles }, async (_, number) => {
        await page.waitForTimeout((number * 1000) / savedFiles);
        const file = { path: "components/board/style.css", content: `/* ${number} */` };
        await ask(url, write, file, user.token);
      }),
    );
    await page.waitForTimeout(3000);
    return [
      { name: "An app's page in its tab, as against alone", value: median(ratios), limit: 2 },
      { name: `Loads of the page for ${savedFiles} files within a second`, value: loads, limit: 3 },
    ];
  } finally {
    await profile.close();
  }
}

function loadTime(page: Page): Promise<number> {
  return page.reload().then(() =>
    page.evaluate(() => {
      const [navigation] = performance.getEntriesByType("navigation");
      return (navigation as PerformanceNavigationTiming).loadEventStart;
    }),
  );
}

/** In the page: from the next press on, until an app shows. */
function noteFirstPage() {
  const note = () => {
    const pressedAt = performance.now();
    const observer = new MutationObserver(() => {
      if (!document.querySelector("iframe[title='App preview'][aria-hidden=false]")) return;
      Reflect.set(window, "pageShownAfter", performance.now() - pressedAt);
      observer.disconnect();
    });
    observer.observe(document.body, { subtree: true, childList: true, attributes: true });
  };
  document.addEventListener("click", note, { capture: true, once: true });
}
