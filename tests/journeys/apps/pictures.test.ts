/*
 * Checks that the packaged desktop program can draw an integration's icon with its service running
 * and again after the service has stopped.
 */
import type { Page } from "playwright-core";
import { messageBox } from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

async function seeIcon(page: Page, integration: string) {
  await messageBox(page).waitFor();
  await page.keyboard.press("Control+Shift+X");
  const icon = page.getByRole("group", { name: integration }).first().locator("img");
  await icon.waitFor();
  // It rejects for a picture that can't be drawn.
  await icon.evaluate((image) => (image as HTMLImageElement).decode());
}

journey(
  "the packaged program shows the icons of integrations without the service too",
  async ({ ownDesktop: desktop, ownService, onTestFinished }) => {
    // `package` gives back the cleanup, which is handed on to run when the test ends.
    onTestFinished(await desktop.package());
    await desktop.storeAccount();
    await seeIcon(await desktop.start(), "Beacon");
    // Quitting first makes the second run a fresh start, so the icon can't come from a page that
    // is still open.
    await desktop.quit();
    await ownService.stop();
    await seeIcon(await desktop.start(), "Beacon");
  },
);
