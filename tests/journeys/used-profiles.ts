import type { BrowserContext, CDPSession, Page } from "playwright-core";

interface UsedProfile {
  context: BrowserContext;
  /** Keeps the process of the other pages alive, and with it their compiled code. No journey sees it. */
  keeper: Page;
  devTools: CDPSession;
  journeys: number;
  /** Of its pages and their frames. Each has a storage of its own. */
  origins: Set<string>;
  /** Whether a journey has done what emptying the storage might not undo. */
  isSpent: boolean;
}

/** By then the process has grown by what ended pages leave in it. */
const maxJourneys = 12;

/** By these, the browser's own library reaches a profile from its pages. */
const isInternal = (name: string | symbol) => name === "emit" || String(name).startsWith("_");

/**
 * Gives journeys a new page in the emptied profile of an earlier one. There the program starts with a third less work,
 * since the process still has its code. Keys, pointer, routes and the like belong to a page, and end with it.
 */
export class UsedProfiles {
  private readonly origin: string;
  private readonly idle: UsedProfile[] = [];
  private readonly taken = new Map<Page, UsedProfile>();

  /** `idleAddress` is a page of the same origin as those of the journeys, which starts nothing. */
  constructor(
    private readonly idleAddress: string,
    private readonly newProfile: () => Promise<BrowserContext>,
  ) {
    this.origin = new URL(idleAddress).origin;
  }

  async openPage(): Promise<Page> {
    const profile = this.idle.pop() ?? (await this.open());
    const { context, keeper } = profile;
    // Only a page that another one opens shares its process.
    const [page] = await Promise.all([
      context.waitForEvent("page"),
      keeper.evaluate(() => {
        const opened = window.open("about:blank");
        if (opened) opened.opener = null;
      }),
    ]);
    this.taken.set(page, profile);
    this.watch(page, profile);
    return page;
  }

  /** Whether its journeys have done what outlasts them in the profile. */
  isSpent(page: Page): boolean {
    return this.taken.get(page)?.isSpent ?? true;
  }

  /** Ends the page. Its profile is used again only if nothing is left in it. */
  async giveBack(page: Page, hasFailed: boolean) {
    const profile = this.taken.get(page);
    this.taken.delete(page);
    if (!profile) return;
    const { context } = profile;
    const isEmpty =
      !hasFailed && !profile.isSpent && (await this.empty(page, profile).catch(() => false));
    if (isEmpty && ++profile.journeys < maxJourneys) this.idle.push(profile);
    else await context.close();
  }

  private async open(): Promise<UsedProfile> {
    const context = await this.newProfile();
    const keeper = await context.newPage();
    await keeper.goto(this.idleAddress);
    const devTools = await context.newCDPSession(keeper);
    return {
      context,
      keeper,
      devTools,
      journeys: 0,
      origins: new Set([this.origin]),
      isSpent: false,
    };
  }

  private watch(page: Page, profile: UsedProfile) {
    const spend = () => {
      profile.isSpent = true;
    };
    const spendOnUse = <Part extends object>(part: Part) =>
      new Proxy(part, {
        get(target, name) {
          if (!isInternal(name)) spend();
          return Reflect.get(target, name);
        },
      });
    // All that leads from a page to the rest of its profile.
    const context = spendOnUse(profile.context);
    const [clock, request] = [spendOnUse(page.clock), spendOnUse(page.request)];
    Object.assign(page, { context: () => context, clock, request });
    page.on("popup", spend);
    page.on("crash", spend);
    page.on("framenavigated", (frame) => {
      const { origin } = new URL(frame.url());
      if (origin !== "null") profile.origins.add(origin);
    });
  }

  private async empty(page: Page, profile: UsedProfile): Promise<boolean> {
    const { context, keeper, devTools, origins } = profile;
    await page.close();
    await context.clearCookies();
    await devTools.send("Network.clearBrowserCache");
    for (const origin of origins) {
      await devTools.send("Storage.clearDataForOrigin", { origin, storageTypes: "all" });
    }
    const left = await keeper.evaluate(async () => {
      const files = await (await navigator.storage.getDirectory()).keys().next();
      const locks = await navigator.locks.query();
      return [
        localStorage.length,
        sessionStorage.length,
        (await indexedDB.databases()).length,
        (await caches.keys()).length,
        (await navigator.serviceWorker.getRegistrations()).length,
        files.done ? 0 : 1,
        locks.held?.length,
        locks.pending?.length,
      ].some(Boolean);
    });
    return !left && context.pages().length === 1;
  }
}
