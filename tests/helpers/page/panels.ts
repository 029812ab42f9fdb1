import type { Page } from "playwright-core";

const pagesOfPanels = new WeakMap<Page, () => Promise<Page>>();

/** The desktop program draws the menus, dialogs and toasts of a window in a page of their own. */
export async function panelsOf(page: Page): Promise<Page> {
  return pagesOfPanels.get(page)?.() ?? page;
}

export function notePanelsOf(page: Page, find: () => Promise<Page>) {
  pagesOfPanels.set(page, find);
}
