/*
 * Has the agent make an app, starts its preview through the service's API, and then follows the
 * running parts in the page. Both journeys begin with the same start and differ in what they do
 * next: one ends the preview from the settings, the other reads the log of one process. The app's
 * id, taken from the link in the conversation, ties the requests, the local database and the
 * opened log together.
 */
import type { Page } from "playwright-core";
import { ask } from "#platform/service/test-requests.ts";
import { journey } from "./journey.ts";
import { openSettings } from "./settings-page.ts";
import { openMainThread, send } from "./thread-pane.ts";

/** Has the agent make an app, and starts its preview. */
async function startApp(page: Page) {
  const { url, sessionToken, spaceId } = await openMainThread(page);
  await send(page, "Create an app for me that collects good ideas");
  const link = page.getByRole("link", { name: "collects good ideas" });
  // The id is whatever follows "app/" in the link, so "/app/abc" gives "abc". Reading the
  // attribute also waits until the link has appeared; without a match the id is an empty string.
  const [, appId = ""] = /app\/(.*)/.exec((await link.getAttribute("href")) ?? "") ?? [];
  // The start is asked for with the token returned here, not with the session token itself.
  const { token } = (await ask(url, "GET /auth/token", null, sessionToken)).body;
  const { status } = await ask(url, `POST /spaces/${spaceId}/apps/${appId}/start`, null, token);
  return { appId, status };
}

journey(
  "an app that the agent has made runs, and ends from the card of its computer",
  { timeout: 120_000 },
  async ({ page, expect }) => {
    expect(await startApp(page)).toMatchObject({ status: 200 });
    await openSettings(page);
    await page.getByRole("button", { name: "App previews", exact: true }).click();
    const card = page.getByRole("group", { name: "Cloud computer" });
    for (const part of ["Board", "Sync", "Report"]) {
      await card.getByRole("button", { name: `${part} Running` }).waitFor();
    }
    await card.getByRole("button", { name: "collects good ideas" }).click();
    await page.getByRole("menuitem", { name: "Stop preview" }).click();
    await card.getByRole("button", { name: "collects good ideas" }).waitFor({ state: "detached" });
  },
);

journey(
  "the log of a process goes on, can be searched, and is whole again after a look at another tab",
  { timeout: 120_000 },
  async ({ page, expect }) => {
    const { appId } = await startApp(page);
    // The process may not be in the page's local database yet when the start has answered, so this
    // looks every 100 ms. The loop has no end of its own; the journey's timeout is its limit.
    const logSourceId = await page.evaluate(async (id) => {
      const runtime = window.__TOVANE_RUNTIME__;
      const sql = "SELECT id FROM app_runtimes WHERE drive_item_id = ? AND component_name = 'Sync'";
      for (;;) {
        const [row] = (await runtime?.db.getAll(sql, [id])) ?? [];
        if (row) return String(row.id);
        await new Promise((resolve) => setTimeout(resolve, 100));
      }
    }, appId);
    // The function runs in the page and can't see this file's variables, so the config goes over
    // as an argument.
    const open = (config: object) =>
      page.evaluate(
        (given) =>
          window.__TOVANE_RUNTIME__?.panes.navigation.openResource({ config: given } as never),
        config,
      );
    const config = { type: "app-logs", appId, appName: "Sync", logSourceId, follow: true };
    await open(config);
    const lines = page.locator("[data-stream]");
    await expect.poll(() => lines.count(), { timeout: 20_000 }).toBeGreaterThan(1);
    const first = await lines.first().textContent();

    await page.keyboard.press("Control+f");
    await page.keyboard.type("sync");
    await page.locator("[data-find-match=active]").waitFor();
    await page.keyboard.press("Escape");

    await open({ type: "skills" });
    await lines.first().waitFor({ state: "hidden" });
    await open(config);
    // The count must grow beyond what shows on return, and the first line must still be the one
    // read before, so neither the end nor the beginning of the log may be lost.
    const count = await lines.count();
    await expect.poll(() => lines.count(), { timeout: 20_000 }).toBeGreaterThan(count);
    expect(await lines.first().textContent()).toBe(first);
  },
);
