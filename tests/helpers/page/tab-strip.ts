import type { Page } from "playwright-core";

export const tabNamed = (page: Page, name: string) => page.getByRole("tab", { name, exact: true });
/** At the end of a tab or a pin, which it closes or unpins. */
export const buttonOfTab = (page: Page, name: string) => tabNamed(page, name).locator("~ button");

/** Opens the tabs "Box 1", "Box 2" and so on. */
export async function openBoxes(page: Page, count: number) {
  await page.evaluate((count) => {
    for (let number = 1; number <= count; number++) {
      window.__TOVANE_RUNTIME__?.panes.navigation.openResource({
        config: { type: "desktop", computerId: `c${number}`, computerLabel: `Box ${number}` },
      });
    }
  }, count);
  await tabNamed(page, `Box ${count}`).waitFor();
}

export async function chooseInTabMenu(page: Page, tab: string, entry: string) {
  await tabNamed(page, tab).click({ button: "right" });
  await page.getByRole("menuitem", { name: entry, exact: true }).click();
}

export async function middleOfTab(page: Page, name: string): Promise<[x: number, y: number]> {
  const box = await tabNamed(page, name).boundingBox();
  if (!box) throw new Error(`The strip does not show "${name}".`);
  return [box.x + box.width / 2, box.y + box.height / 2];
}
