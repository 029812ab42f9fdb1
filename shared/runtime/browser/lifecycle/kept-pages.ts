import { observable, reaction, runInAction, when } from "mobx";
import {
  deleteKeptPage,
  selectKeptPages,
  writeKeptPage,
} from "../../../sync/queries/kept-pages.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { writeAll } from "../../ground/db/sql-writer.ts";
import { waitAtMost } from "../../ground/db/time-limit.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import type { KeptField, KeptPage } from "../page-scripts/page-forms.ts";
import {
  giveBackScript,
  isPastSignInScript,
  keepPageScript,
  tellTypedScript,
} from "../page-scripts/signals-script.ts";
import { TextOffers } from "./text-offers.ts";

const keptPageCapKB = 100;

/** A page that does not answer by then stands still, and has nothing to tell. */
const answerMs = 10_000;

/** The user already holds the tab. */
const packingMs = 1000;

/** So long a page may take to come to the address that something was kept of, by way of others. */
export const arrivalMs = 30_000;

/** Many forms have the same address for all who sign in there. */
const placeOf = ({ isLeft, url, user = "" }: KeptPage) => {
  if (isLeft) return `${url}\n${user}\nleft`;
  return user ? `${url}\n${user}` : url;
};

/** What the user would miss if the page were opened anew. Null for one that hangs. */
async function readPage(
  runtime: Pick<AppRuntime, "browser" | "passwordFill">,
  browserTabId: string,
  longestMs = answerMs,
): Promise<KeptPage | null> {
  const reading = runtime.browser.executeJS(browserTabId, keepPageScript);
  const answer = await waitAtMost(longestMs, reading);
  const page = answer.isLate ? null : (answer.value as KeptPage | null);
  return page && { ...page, user: userAt(runtime, page.url) };
}

/** Unknown where no passwords are filled in, or another site has asked for them. */
function userAt({ passwordFill }: Pick<AppRuntime, "passwordFill">, url: string) {
  return passwordFill.filling?.users.signedInAt(url);
}

/** Many sites take a name as well as an address, and the case of letters matters to few. */
function areTwo(user: string, other: string): boolean {
  const isSameKind = user.includes("@") === other.includes("@");
  return isSameKind && user.toLowerCase() !== other.toLowerCase();
}

/** For a page that is about to leave its window. What was kept of others, or of one that hangs, is found there too. */
export async function packPage(
  runtime: Pick<AppRuntime, "browser" | "passwordFill">,
  browserTabId: string,
): Promise<KeptPage | null> {
  if (!runtime.browser.hasLiveView(browserTabId)) return null;
  return readPage(runtime, browserTabId, packingMs).catch(() => null);
}

/** Has a page that comes from another window be as it was there. Of a private one nothing is stored. */
export async function takeOverPage(
  runtime: AppRuntime,
  browserTabId: string,
  kept: KeptPage,
): Promise<void> {
  const page = runtime.browser.viewTabs.get(browserTabId);
  if (!page) return;
  const { url, user, ...rest } = kept;
  if (!page.incognito) {
    // They still are. This window may know only of somebody before them.
    if (user) runtime.passwordFill.filling?.users.noteSignIn(url, user);
    await storePage(runtime, browserTabId, kept);
  }
  await when(() => page.isLive);
  const pages = new KeptPages(runtime, browserTabId);
  await pages.giveBack(page.incognito ? [{ url, ...rest }] : undefined);
  pages.close();
}

/**
 * What the user had entered in the pages of a tab, each at its own address. It waits there until it is in its page again,
 * however the tab comes to that: a site may want a sign-in first, or there is no network yet.
 */
export class KeptPages {
  private readonly waiting = observable.map<string, KeptPage>([], { deep: false });
  private readonly offers: TextOffers;
  /** Where the text is kept that is being typed. */
  private place: string | null = null;
  private entering = Promise.resolve();
  private stopFollowing: Disposer | null = null;

  constructor(
    private readonly runtime: AppRuntime,
    private readonly browserTabId: string,
  ) {
    this.offers = new TextOffers(runtime, (kept) => {
      this.entering = this.entering
        .then(() => this.putIn({ ...kept, isAsked: true }))
        .then(() => {});
    });
  }

  close() {
    this.stopFollowing?.();
    this.stopFollowing = null;
  }

  /** Notes what the page holds now. A sign-in may stand at the address of what waits there. */
  async keep(): Promise<void> {
    const { browserTabId, runtime } = this;
    const page = await readPage(runtime, browserTabId);
    if (!page) return;
    const place = placeOf(page);
    const selectors = new Set(page.fields.map(({ selector }) => selector));
    const earlier = this.waiting.get(place)?.fields ?? [];
    const missing = earlier.filter(({ selector }) => !selectors.has(selector));
    if (this.place !== place) await this.forget();
    this.place = place;
    await storePage(runtime, browserTabId, { ...page, fields: [...page.fields, ...missing] });
  }

  /** What was typed has been sent off. */
  async forget(): Promise<void> {
    const { browserTabId, place, runtime } = this;
    this.place = null;
    if (place === null) return;
    const earlier = this.waiting.get(place);
    if (earlier) await storePage(runtime, browserTabId, earlier);
    else await writeAll(runtime.db, deleteKeptPage(browserTabId, place));
  }

  /** The same for what the user themselves has sent or given up. They do without a text that was offered to them there. */
  async forgetSent(): Promise<void> {
    const { browserTabId, offers, place, runtime, waiting } = this;
    await this.forget();
    const [url = ""] = place?.split("\n") ?? [];
    if (!offers.end(url)) return;
    // The last offer may still be on the screen, and holds.
    const left = [...waiting.values()].filter((each) => each.isLeft && each.url === url);
    for (const each of left)
      await writeAll(runtime.db, deleteKeptPage(browserTabId, placeOf(each)));
  }

  /** Nobody has led the page away: a site signs people out, for one. What was typed there waits for them. */
  async leave(): Promise<void> {
    const { browserTabId, place, runtime, waiting } = this;
    if (place === null) return;
    const found = await findKeptPages(runtime, browserTabId);
    const typed = found.find((each) => placeOf(each) === place);
    if (typed) {
      const left = { ...typed, isLeft: true };
      this.offers.renew(left.url);
      await storePage(runtime, browserTabId, left);
      runInAction(() => waiting.set(placeOf(left), left));
      this.follow(false);
    }
    await this.forget();
  }

  /** From now on, each arrival at an address puts in what waits there. Resolves with the first one, or when none comes. */
  async giveBack(kept?: KeptPage[]): Promise<void> {
    const { browserTabId, runtime, waiting } = this;
    const page = runtime.browser.viewTabs.get(browserTabId);
    if (!page) return;
    this.close();
    this.place = null;
    const found = kept ?? (await findKeptPages(runtime, browserTabId));
    runInAction(() => waiting.replace(found.map((each) => [placeOf(each), each])));
    if (found.length === 0) return;
    this.follow(true);
    // What shows at first may be an empty document, or the way there.
    const isOnlyOffered = found.every(({ isLeft }) => isLeft);
    const isSettled = () => isOnlyOffered || waiting.size < found.length || page.failure !== null;
    await when(isSettled, { timeout: arrivalMs }).catch(() => {});
    await this.entering;
  }

  private follow(isThere: boolean) {
    const page = this.runtime.browser.viewTabs.get(this.browserTabId);
    if (!page) return;
    let before = page.url;
    this.stopFollowing ??= reaction(
      () => page.isLive && !page.failure && page.navigationGeneration,
      (hasCome) => {
        const hasReloadedItself = page.isByItself && page.url === before;
        before = page.url;
        if (hasCome === false) return;
        this.entering = this.entering.then(() => this.enter(hasReloadedItself));
      },
      { fireImmediately: isThere },
    );
  }

  private async enter(hasReloadedItself: boolean): Promise<void> {
    for (const kept of [...this.waiting.values()]) {
      const user = userAt(this.runtime, kept.url);
      const isOfOther = kept.user && user && areTwo(kept.user, user);
      if (!isOfOther && !kept.isLeft && (await this.putIn(kept))) return;
      // Some pages do so again and again.
      const isOffered = isOfOther || (kept.isLeft && !hasReloadedItself);
      if (isOffered && kept.url === this.shownUrl && (await this.run(isPastSignInScript)) === true)
        this.offers.show(kept, isOfOther ? kept.user : undefined);
    }
  }

  private async putIn(kept: KeptPage): Promise<boolean> {
    const { runtime, waiting } = this;
    const siteOf = (url = "") => URL.parse(url)?.origin;
    const place = placeOf(kept);
    // The process of another site has no business with it.
    if (!waiting.has(place) || siteOf(kept.url) !== siteOf(this.shownUrl)) return false;
    if ((await this.run(giveBackScript(kept))) !== true) return false;
    runInAction(() => waiting.delete(place));
    if (this.place !== place) await this.forget();
    this.place = place;
    // The site has kept them signed in.
    if (kept.user && !userAt(runtime, kept.url))
      runtime.passwordFill.filling?.users.noteSignIn(kept.url, kept.user);
    // It may crash again before that is kept anew.
    if ((await this.run(tellTypedScript)) === false) await this.forget();
    return true;
  }

  /** Null for a page that has gone meanwhile. */
  private run(script: string): Promise<unknown> {
    return this.runtime.browser.executeJS(this.browserTabId, script).catch(() => null);
  }

  private get shownUrl(): string | undefined {
    return this.runtime.browser.viewTabs.get(this.browserTabId)?.url;
  }
}

async function storePage(
  { db }: Pick<AppRuntime, "db">,
  browserTabId: string,
  page: KeptPage,
): Promise<void> {
  const { scrollY: scroll_y, focused: active_element_selector, fields } = capKeptPage(page);
  const form_values = JSON.stringify(fields);
  const row = { url: placeOf(page), scroll_y, active_element_selector, form_values };
  await writeAll(db, writeKeptPage(browserTabId, row, Date.now()));
}

async function findKeptPages(
  { db }: Pick<AppRuntime, "db">,
  browserTabId: string,
): Promise<KeptPage[]> {
  const rows = await db.getAll(...selectKeptPages(browserTabId));
  return rows.map((row) => {
    const [url = "", user, left] = String(row.url).split("\n");
    const fields = JSON.parse(String(row.form_values));
    const focused = row.active_element_selector as string | null;
    return {
      url,
      user,
      isLeft: left !== undefined,
      scrollY: Number(row.scroll_y),
      fields,
      focused,
    };
  });
}

/** What is largest is left out first, so that as many fields as possible stay: of each its pictures, and then all of it. */
export function capKeptPage(page: KeptPage): KeptPage {
  const sizeOf = (value: unknown) => new TextEncoder().encode(JSON.stringify(value)).length;
  let kept = page;
  for (const reduce of [withoutPictures, () => []]) {
    for (const largest of kept.fields.toSorted((a, b) => sizeOf(b.value) - sizeOf(a.value))) {
      if (sizeOf(kept) <= keptPageCapKB * 1024) return kept;
      const fields = kept.fields.flatMap((field) => (field === largest ? reduce(field) : field));
      kept = { ...kept, fields };
    }
  }
  return kept;
}

/** Editors hold what is pasted there in the text itself. */
function withoutPictures({ selector, value }: KeptField): KeptField[] {
  const isText = typeof value === "string";
  return [{ selector, value: isText ? value.replace(/<img\b[^>]*"data:[^>]*>/g, "") : value }];
}
