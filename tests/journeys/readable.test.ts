import axe from "axe-core";
import type { Page } from "playwright-core";
import { journey } from "./journey.ts";
import { openSettings } from "./settings-page.ts";
import { openMainThread, send, waitForSavedReply } from "./thread-pane.ts";

declare global {
  interface Window {
    axe: typeof axe;
  }
}

/** What keeps people from reading the page, or from knowing its controls, in both themes. */
async function findBarriers(page: Page): Promise<string[]> {
  if (!(await page.evaluate(() => "axe" in window))) await page.evaluate(axe.source);
  return page.evaluate(async () => {
    const found: string[] = [];
    for (const theme of ["dark", "light"]) {
      document.documentElement.dataset.theme = theme;
      // Colours that are still on their way would count.
      for (const animation of document.getAnimations()) {
        if (animation instanceof CSSTransition) animation.finish();
      }
      const { violations } = await window.axe.run({
        resultTypes: ["violations"],
        // A control may show more than its name, such as what is chosen there.
        rules: { "label-content-name-mismatch": { enabled: false } },
      });
      for (const { id, impact, nodes } of violations) {
        if (impact !== "serious" && impact !== "critical") continue;
        found.push(...nodes.map(({ html }) => `${id} (${theme}): ${html.slice(0, 200)}`));
      }
    }
    return found;
  });
}

journey("can be read and has names for its controls in both themes", async ({ page, expect }) => {
  await page.goto("/");
  await page.getByLabel("Email").waitFor();
  expect(await findBarriers(page)).toEqual([]);

  await openMainThread(page);
  await send(page, "[mock:showcase]");
  await waitForSavedReply(page);
  expect(await findBarriers(page)).toEqual([]);
  await openSettings(page);
  expect(await findBarriers(page)).toEqual([]);
});
