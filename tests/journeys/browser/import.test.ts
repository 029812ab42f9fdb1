import type { Page } from "playwright-core";
import { panelsOf } from "../../helpers/page/panels.ts";
import { emptyThread } from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

/** Whether a page has a file that it fetches when it is idle. */
const hasCode = (page: Page, name: string) =>
  page.evaluate(
    (name) => performance.getEntriesByType("resource").some((file) => file.name.includes(name)),
    name,
  );

journey(
  "the history and the import open for the first time without the service",
  async ({ ownDesktop: desktop, ownService, expect }) => {
    await desktop.storeAccount();
    const page = await desktop.start();
    await emptyThread(page).waitFor();
    const panels = await panelsOf(page);
    // The last ones.
    await expect.poll(() => hasCode(page, "settings-page")).toBe(true);
    await expect.poll(() => hasCode(panels, "whats-new")).toBe(true);
    await ownService.stop();

    await page.evaluate(() =>
      window.__TOVANE_RUNTIME__?.panes.navigation.openResource({
        config: { type: "browser-history" },
      }),
    );
    await page
      .getByRole("region", { name: "History" })
      .getByText("No browsing history yet.")
      .waitFor();
    await page.evaluate(() => window.__TOVANE_RUNTIME__?.browserImport.open());
    const dialog = panels.getByRole("dialog", { name: "Import browser data" });
    await dialog.getByText("Couldn't reach the server").waitFor();

    await ownService.restart();
    await dialog.getByRole("button", { name: "Retry" }).click();
    await dialog.getByText("Couldn't reach the server").waitFor({ state: "detached" });
  },
);
