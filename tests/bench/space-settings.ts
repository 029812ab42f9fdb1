/*
 * Fills one space with colleagues and API keys through the service, opens its settings in a
 * browser, and counts the rows that stand in the document or get drawn. The length of the key list
 * is read before anything changes; then one role change and one new key follow, each inside
 * rowsDrawnBy. That helper only swaps a callback on the window, so countRenders has to be
 * installed before the page opens.
 */
import type { Page } from "playwright-core";
import { signIn } from "#platform/service/sync/testing.ts";
import { ask } from "#platform/service/test-requests.ts";
import type { Figure } from "./bench.ts";
import { openProfile } from "./meters/browser-profile.ts";
import { countRenders, waitForLateViews } from "./meters/render-count.ts";

const [memberCount, keyCount] = [500, 1000];

/** What the settings draw in a space with many members and API keys. */
export async function measureSpaceSettings(url: string): Promise<Figure[]> {
  const { spaceId, token } = await signIn(url, "keeper");
  // Starts at 1 because keeper is a member too: 499 colleagues and keeper make the 500 that the
  // settings are expected to show.
  for (let number = 1; number < memberCount; number++) {
    const email = `colleague-${number}@test.example`;
    await ask(url, "POST /dev/spaces", { email, spaceId });
  }
  const createKey = (name: string) => ask(url, "POST /api-keys", { name, spaceId }, token);
  for (let number = 1; number <= keyCount; number++) await createKey(`Key ${number}`);

  const profile = await openProfile(url);
  try {
    await profile.context.addInitScript(countRenders);
    const page = await profile.openAs("keeper");
    await page.evaluate(() => window.__TOVANE_RUNTIME__?.settings.open("members"));
    await page.getByText(`Members (${memberCount})`).waitFor();
    await page.getByText(`20 of ${keyCount} API keys`).waitFor();
    await waitForLateViews(page);

    const keys = page.getByRole("region", { name: "API Keys" });
    const keyRows = () => keys.getByRole("button", { name: "Copy key" }).count();
    const shownKeys = await keyRows();
    const promoted = await rowsDrawnBy(page, "member", async () => {
      await page
        .getByRole("button", { name: /^Options for colleague-/ })
        .first()
        .click();
      await page.getByRole("menuitem", { name: "Promote to admin" }).click();
    });
    const created = await rowsDrawnBy(page, "apiKey", async () => {
      await keys.getByRole("button", { name: "New API key" }).click();
      await page.keyboard.type("One more\n");
    });
    return [
      {
        name: `Members drawn again of ${memberCount} when a role changes`,
        value: promoted,
        limit: 1,
      },
      { name: `API keys in the document of ${keyCount}`, value: shownKeys, limit: 20 },
      { name: "API keys drawn again when one is made", value: created, limit: 1 },
      { name: "API keys in the document after a new one", value: await keyRows(), limit: 21 },
    ];
  } finally {
    await profile.close();
  }
}

/** Rows that were there before and are drawn again, as views with this prop. */
async function rowsDrawnBy(page: Page, prop: string, act: () => Promise<void>): Promise<number> {
  await page.evaluate((prop) => {
    // A set of ids, so a row drawn three times still counts once. Each call puts in a new set and
    // a new callback, which keeps the two actions apart.
    const drawn = new Set<unknown>();
    window.onViewDrawn = (props) => props[prop] && drawn.add(Object(props[prop]).id);
    Object.assign(window, { drawnRows: drawn });
  }, prop);
  await act();
  // Drawing may follow the action late and nothing signals its end, so it gets a fixed time.
  await page.waitForTimeout(2000);
  return page.evaluate(() => Object(window).drawnRows.size);
}
