import type { Page } from "playwright-core";

export const messengerFrame = (page: Page) => page.locator('iframe[title="Support"]');
/** What support's messenger draws, under an origin of its own. */
export const messenger = (page: Page) => messengerFrame(page).contentFrame().getByRole("main");
