import axe from "axe-core";
import type { Locator, Page } from "playwright-core";
import { openSettings } from "../../helpers/page/settings-page.ts";
import { openBoxes } from "../../helpers/page/tab-strip.ts";
import { button, openMainThread, send, waitForSavedReply } from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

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
        if (Number.isFinite(animation.effect?.getComputedTiming().endTime)) animation.finish();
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
  const menus: [key: string, shown: Locator][] = [
    ["Control+k", page.getByRole("combobox")],
    ["Control+/", page.getByPlaceholder("Search shortcuts...")],
    ["Control+Shift+M", page.getByRole("menuitemradio").first()],
    ["Control+Shift+X", button(page, "Open Postbox").first()],
  ];
  for (const [key, shown] of menus) {
    await page.keyboard.press(key);
    await shown.waitFor();
    expect(await findBarriers(page), key).toEqual([]);
    await page.keyboard.press("Escape");
    await shown.waitFor({ state: "detached" });
  }

  await openBoxes(page, 2);
  await button(page, "Developers' menu").click();
  const developersMenu = page.getByRole("dialog", { name: "Developers' menu" });
  await developersMenu.getByText("Dev tools").waitFor();
  expect(await findBarriers(page)).toEqual([]);
  await page.keyboard.press("Escape");
  await openSettings(page);
  expect(await findBarriers(page)).toEqual([]);
});
