/*
 * Compares starts of the client in French and Russian with those in English, on a thread with some
 * history. One page switches its language and reloads, in turn for all three, and each load notes
 * when the first text stands in the document. Beside the times it checks which catalogues were
 * loaded and how many scripts came late. The first of the 16 rounds gives no times, though its
 * catalogues are checked as well.
 */
import type { Page } from "playwright-core";
import type {} from "#shared/runtime/platforms/page-runtime.ts";
import type { StartFiles } from "../../frontend/src/main/document/start-files.ts";
import { waitForUploads } from "../helpers/page/local-database.ts";
import { noteStartRequests, startRequests } from "../helpers/page/start-requests.ts";
import { openMainThread, send, waitForSavedReply } from "../helpers/page/thread-pane.ts";
import type { Figure } from "./bench.ts";
import { openProfile } from "./meters/browser-profile.ts";
import { median } from "./meters/median.ts";

declare global {
  interface Window {
    /**
     * A reload brings a new window, so this is unset until noteReadable finds text again.
     */
    benchReadableAt?: number;
  }
}

/**
 * English has to stay among them, since the others are measured against it.
 */
const languages = ["en", "fr", "ru"];
const rounds = 15;

/** Whether a start in another language keeps up with one in English. */
export async function measureLanguages(url: string): Promise<Figure[]> {
  const profile = await openProfile(url);
  try {
    const page = await profile.context.newPage();
    await openMainThread(page);
    await send(page, "[mock:history,20]");
    await waitForSavedReply(page);
    await noteStartRequests(page);
    await page.addInitScript(noteReadable);

    // A language added above needs a list here too, or its times are dropped without a word.
    const readable: Record<string, number[]> = { en: [], fr: [], ru: [] };
    const late: Record<string, number> = {};
    let foreign = 0;
    let missing = 0;
    // In turn, so that whatever else the machine does slows all of them.
    for (let round = 0; round <= rounds; round++) {
      for (const code of languages) {
        await page.evaluate((code) => window.__TOVANE_RUNTIME__?.locale.setLocale(code), code);
        await page.locator(`html[lang=${code}]`).waitFor();
        // Lets the changed setting leave the local database first, so that the reload neither cuts
        // this off nor has it to do while it is timed.
        await waitForUploads(page);
        await page.reload();
        await page.waitForFunction(() => window.benchReadableAt);
        // The first start in a language fetches its catalogue.
        if (round > 0) readable[code]?.push(await page.evaluate(() => window.benchReadableAt ?? 0));
        const loaded = await catalogsOf(page);
        // The worst single start counts: one that loads both other catalogues makes this 2,
        // however the rest behave.
        foreign = Math.max(foreign, loaded.filter((one) => one !== code).length);
        // English may start without a catalogue. For the others a missing one ends the benchmark
        // below, as a start that skips its translations would look fast.
        if (code !== "en" && !loaded.includes(code)) missing++;
        // Each round overwrites the last, so the figure tells of the final round, when all three
        // languages have been loaded before.
        late[code] = (await startRequests(page)).late.length;
      }
    }
    if (missing) throw new Error(`${missing} starts did without their catalogue`);

    // Of neighbours, since the load changes from one round to the next.
    const ratioOf = (code: string) =>
      median((readable[code] ?? []).map((ms, round) => ms / (readable.en?.[round] ?? 0)));
    // A start of 330 ms beside an English one of 300 ms in the same round gives 1.1, and the
    // median of 15 such ratios is compared with the limit.
    return [
      { name: "Until a chat can be read, French to English", value: ratioOf("fr"), limit: 1.1 },
      { name: "The same in Russian", value: ratioOf("ru"), limit: 1.1 },
      { name: "Catalogues of other languages that a start loads", value: foreign, limit: 0 },
      {
        name: "Scripts that it asks for later than English",
        value: Math.max(...Object.values(late)) - (late.en ?? 0),
        limit: 0,
      },
    ];
  } finally {
    await profile.close();
  }
}

/** Runs in the page. */
function noteReadable() {
  // Runs before the document has content, so it looks again with each frame until there is text.
  // The time counts from the start of the navigation.
  const look = () => {
    if (document.querySelector("[data-segment=text]")) window.benchReadableAt = performance.now();
    else requestAnimationFrame(look);
  };
  look();
}

/** The languages whose catalogues the page has loaded. */
function catalogsOf(page: Page): Promise<string[]> {
  return page.evaluate(() => {
    // The page carries a list of its own files, with the address of the catalogue for each
    // language. The browser notes full addresses, so the ends are compared.
    const listed = document.getElementById("start-files")?.textContent ?? "";
    const { catalogs }: StartFiles = JSON.parse(listed);
    const loaded = performance.getEntriesByType("resource").map(({ name }) => name);
    return Object.keys(catalogs).filter((code) =>
      loaded.some((address) => address.endsWith(catalogs[code] ?? "")),
    );
  });
}
