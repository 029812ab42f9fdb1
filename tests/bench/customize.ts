/*
 * Measures the connector lists of the page with a catalogue of 1,000 entries. It starts a service
 * on a temporary folder, posts the catalogue, signs in and takes all its measures from one page.
 * The functions given to `page.evaluate` run in the browser and reach the app's state through
 * `window.__TOVANE_RUNTIME__`. Their order matters: `timeLists` leaves an account among the
 * installs, which `cardsDrawnForOneAccount` then changes, and the hidden cards are counted in what
 * the typing has left on screen.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { signIn } from "#platform/service/sync/testing.ts";
import { ask } from "#platform/service/test-requests.ts";
import type { SpaceRows } from "#shared/runtime/ground/sync/space-rows.ts";
import { startService } from "../helpers/service-process.ts";
import type { Figure } from "./bench.ts";
import { openProfile } from "./meters/browser-profile.ts";
import { countLateKeys } from "./meters/late-keys.ts";
import { median } from "./meters/median.ts";
import { countRenders } from "./meters/render-count.ts";

const connectorCount = 1000;
const categories = ["popular", "sales", "design", "finance", "files", "support", "research"];

/**
 * Connector 7 gets "popular" (7 % 7 = 0) and "design" (7 % 5 = 2); connectors 0 to 4 name the same
 * category twice.
 */
const connectors = Array.from({ length: connectorCount }, (_, number) => ({
  slug: `sample-${number}`,
  title: `Abcd ${number}`,
  // All that `countLateKeys` types still finds them.
  subtitle: "abcd ".repeat(20),
  publisher: `Maker ${number % 90}`,
  source: { type: "system", key: `sample-${number}` },
  definition: {
    setup: { type: "none" },
    categories: [categories[number % categories.length], categories[number % 5]],
    maxInstallations: null,
  },
}));

/** "Customize" with 1,000 connectors, in a service of its own: the catalogue is that of all its users. */
export async function measureCustomize(): Promise<Figure[]> {
  const data = mkdtempSync(join(tmpdir(), "bench-customize-"));
  const service = await startService({ data });
  const profile = await openProfile(service.url);
  try {
    await ask(service.url, "POST /dev/catalog", connectors);
    await signIn(service.url, "collector");
    const page = await profile.openAs("collector");
    // An init script runs only in documents that load after it was added, hence the reload.
    await page.addInitScript(countRenders);
    await page.reload();
    await page.getByRole("textbox", { name: "Message" }).waitFor();
    await page.keyboard.press("Control+Shift+X");
    await page.getByText("Abcd 0", { exact: true }).first().waitFor();
    await page.waitForTimeout(3000);
    const { ofAccount, ofAll } = await page.evaluate(timeLists);
    const cardsDrawn = await cardsDrawnForOneAccount(page);

    await page.getByPlaceholder("Search integrations").focus();
    const lateKeys = await countLateKeys(page);
    await page.waitForTimeout(500);
    // Throws if the search shows no card, so the text typed before must still have results.
    const hiddenCards = await page.evaluate(countHiddenCards);
    // The third value is a ratio without a unit: medians of 2 ms and 20 ms give 0.1.
    return [
      { name: "Late letters of 100, among 1,000 connectors", value: lateKeys, limit: 5 },
      { name: "Cards out of view in the page", value: hiddenCards, limit: 24 },
      {
        name: "The lists after one account, as against all",
        value: median(ofAccount) / median(ofAll),
        limit: 0.2,
      },
      { name: "Cards drawn when one account changes", value: cardsDrawn, limit: 1 },
    ];
  } finally {
    await profile.close();
    await service.stop();
    // Removed last, once the service that keeps its data there has stopped.
    rmSync(data, { recursive: true });
  }
}

async function cardsDrawnForOneAccount(page: Page): Promise<number> {
  return page.evaluate(async () => {
    const apps = window.__TOVANE_RUNTIME__?.apps.catalog;
    // A set of ids, so a card that is drawn twice counts once.
    const drawn = new Set<unknown>();
    window.onViewDrawn = ({ item }) => item && drawn.add(Object(item).id);
    const [account] = apps?.installs ?? [];
    // Rows are compared by identity, so this needs the very objects that `installs` gave. The
    // other rows are passed on as they are, which leaves one changed object.
    apps?.changeInstalls((rows) =>
      rows.map((row) =>
        row === account ? { ...row, app_installation_state: "disconnecting" } : row,
      ),
    );
    // Drawing follows the change later, so the count is read after half a second.
    await new Promise((resolve) => setTimeout(resolve, 500));
    return drawn.size;
  });
}

// What follows runs in the page.

/** How long the lists need after a changed account, and after a catalogue that arrives. */
async function timeLists() {
  const apps = window.__TOVANE_RUNTIME__?.apps.catalog;
  const lists = window.__TOVANE_RUNTIME__?.connections.connectors;
  if (!apps || !lists) throw new Error("The catalogue is not open");
  const account = {
    ...{ id: "account", app_id: lists.items[0]?.id ?? "", name: "Abcd", app_managed: 1 },
    ...{ credential_id: null, created_at: 1, app_installation_error: null },
    app_installation_state: "installed" as const,
  };
  const timeOf = async (change: () => void) => {
    // Lets work left over from the change before run outside the measured time.
    await new Promise((resolve) => setTimeout(resolve, 20));
    const startedAt = performance.now();
    change();
    // Whatever the lists compute when they are read belongs to the measured time. Nothing is
    // awaited between the two clock readings, so no other task of the page gets in between.
    void [lists.visibleItems, lists.installedItems, lists.recommendedItems, lists.categorySections];
    return performance.now() - startedAt;
  };
  // Reflect.get returns any, so the compiler does not check this field: a new name for it would
  // show only at run time.
  const catalog: SpaceRows = Reflect.get(apps, "catalog");
  // Copies kept aside, because each round empties the catalogue.
  const rows = catalog.rows.map((row) => ({ ...row }));
  const times = { ofAccount: [] as number[], ofAll: [] as number[] };
  for (let round = 0; round < 25; round++) {
    // Another name in each round, so that the account differs from the one before.
    const identity = {
      app_installation_identity: JSON.stringify({ displayName: `anna ${round}` }),
    };
    times.ofAccount.push(
      await timeOf(() => apps.changeInstalls(() => [{ ...account, ...identity }])),
    );
    // Emptied before the clock starts, so that the timed change is the arrival of all rows.
    catalog.change(() => []);
    // New objects in each round, so that nothing remembered for an earlier row object can shorten
    // the time.
    const arriving = rows.map((row) => ({ ...row }));
    times.ofAll.push(await timeOf(() => catalog.change(() => arriving)));
  }
  return times;
}

function countHiddenCards(): number {
  const cards = [...document.querySelectorAll('[data-app-surface] section [role="group"]')];
  const viewport = cards[0]?.closest("section")?.lastElementChild?.getBoundingClientRect();
  if (!viewport) throw new Error("The search shows no cards");
  // Counts cards that lie wholly above or below the visible part, which ends at the window's edge
  // if the list reaches further. With a list from 100 to 900 in a window 700 high, a card from 700
  // on counts, while one from 650 to 750 does not.
  return cards.filter((card) => {
    const { top, bottom } = card.getBoundingClientRect();
    return bottom <= viewport.top || top >= Math.min(viewport.bottom, innerHeight);
  }).length;
}
