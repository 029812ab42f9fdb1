import type { Browser, Page } from "playwright-core";
import type {} from "#shared/runtime/platforms/page-runtime.ts";
import { serveGallery } from "../helpers/gallery.ts";
import type { Figure } from "./bench.ts";
import { countRenders, rendersOf } from "./meters/render-count.ts";

/** Sites have icons for each theme; the others are parts of the gallery itself. */
const drawnAnyway = ["Favicon", "LinkFaviconStack", "LiveMenu", "ThemeSwitch"];

/** What the controls of the kit cost while they are used. */
export async function measureControls(browser: Browser): Promise<Figure[]> {
  const gallery = await serveGallery();
  const context = await browser.newContext({ locale: "en-US" });
  const page = await context.newPage();
  // The functions below come compiled, with calls of a helper that the page does not have.
  await page.addInitScript("globalThis.__name = (value) => value");
  await page.addInitScript(countRenders, drawnAnyway);
  await page.goto(gallery.url);
  await page.getByRole("log").waitFor();
  // What comes after the first view is drawn whatever the theme does.
  await page.locator(".ProseMirror").first().waitFor();
  await page.waitForLoadState("networkidle");
  const figures = [
    {
      name: "Controls drawn again for a new theme",
      value: await rendersOf(page, () => switchTheme(page)),
      limit: 0,
    },
    {
      name: "Views drawn while a panel is dragged",
      value: await dragRenders(page),
      limit: 0,
    },
    {
      name: "A key press with 500 registered keys",
      value: await page.evaluate(keyPressMs),
      limit: 0.1,
      unit: " ms",
    },
  ];
  await context.close();
  await gallery.close();
  return figures;
}

async function switchTheme(page: Page) {
  await page.getByRole("button", { name: "Switch to light mode" }).click();
  await page.locator('html[data-theme="light"]').waitFor();
}

async function dragRenders(page: Page): Promise<number> {
  const strip = page.getByRole("region", { name: "Panel", exact: true }).getByRole("separator");
  await strip.hover({ position: { x: 4, y: 40 } });
  const box = await strip.boundingBox();
  if (!box) throw new Error("The panel has no strip");
  await page.mouse.down();
  const renders = await rendersOf(page, () =>
    page.mouse.move(box.x + 100, box.y + 40, { steps: 50 }),
  );
  await page.mouse.up();
  return renders;
}

/** Runs in the page. */
function keyPressMs(): number {
  const shortcut = window.__TOVANE_RUNTIME__?.shortcut;
  for (let key = 0; key < 500; key++) shortcut?.register(`alt+f${key}`, () => false);
  const presses = 2000;
  const startedAt = performance.now();
  for (let press = 0; press < presses; press++) {
    document.body.dispatchEvent(
      new KeyboardEvent("keydown", { key: `F${press % 500}`, altKey: true, bubbles: true }),
    );
  }
  return (performance.now() - startedAt) / presses;
}
