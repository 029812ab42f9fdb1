import { action, observable, observableRef } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import { actorSpacePrefix } from "../../ground/storage/actor-space-prefix.ts";
import { safeSessionStorage } from "../../ground/storage/page-storage.ts";
import { readJson } from "../../ground/storage/read-json.ts";
import { Timer } from "../../ground/stores/timer.ts";

/** A host whose pages wanted to load ads. */
export interface AdblockSite {
  hostname: string;
  /** Its last page. */
  url: string;
  lastSeenAt: number;
  lastBlockedAt: number;
  blockedCount: number;
}

interface Kept {
  /** Of `today`. */
  day: string;
  today: number;
  /** The site seen last comes first. */
  sites: readonly AdblockSite[];
}

interface Refusal {
  browserTabId: string;
  url: string;
  /** An incognito page leaves nothing behind. */
  isSecret: boolean;
}

interface TabCount {
  hostname: string;
  count: number;
  isSecret: boolean;
}

const maxSites = 100;

const countsKey = "adblock-counts";

/** A page may ask for hundreds of ads at once. */
const collectMs = 200;

const nothing: Kept = { day: "", today: 0, sites: [] };

/** What was blocked, kept on this device for each user and space. */
export class AdblockActivity {
  /** By tab, of the site that it has shown last, as long as the window is open. */
  readonly counts = observable.map<string, TabCount>(
    (readJson(safeSessionStorage, countsKey) ?? {}) as Record<string, TabCount>,
    { deep: false },
  );
  @observableRef private accessor kept = nothing;
  private keptUnder = "";
  private waiting: Refusal[] = [];
  private readonly timer = new Timer();

  constructor(private readonly runtime: AppRuntime) {}

  close() {
    this.timer.stop();
    this.flush();
  }

  get sites(): readonly AdblockSite[] {
    return this.kept.sites;
  }

  get today(): number {
    return this.kept.day === dayOf(Date.now()) ? this.kept.today : 0;
  }

  /** Another space or session has been opened. What the last one still had to tell is not its business. */
  reopen() {
    this.waiting = [];
    this.read();
  }

  /** Another window may have added something. */
  @action private read() {
    const { session, space, baseStorage, env } = this.runtime;
    const { activeSession } = session;
    const { currentSpaceId } = space;
    const isOpen = activeSession && currentSpaceId;
    this.keptUnder = isOpen
      ? `${actorSpacePrefix(env, activeSession, currentSpaceId)}adblock-activity`
      : "";
    this.kept = { ...nothing, ...(isOpen && readJson(baseStorage, this.keptUnder)) };
  }

  note(refusal: Refusal) {
    this.waiting.push(refusal);
    this.timer.start(collectMs, () => this.flush());
  }

  clearSites() {
    this.flush();
    this.write({ ...this.kept, sites: [] });
  }

  @action private flush() {
    const refusals = this.waiting.splice(0);
    for (const { browserTabId, isSecret, url } of refusals) {
      const hostname = hostnameOf(url);
      const last = this.counts.get(browserTabId);
      const count = last?.hostname === hostname ? last.count + 1 : 1;
      this.counts.set(browserTabId, { hostname, count, isSecret });
    }
    if (refusals.length > 0) {
      const kept = [...this.counts].filter(([, { isSecret }]) => !isSecret);
      safeSessionStorage.set(countsKey, JSON.stringify(Object.fromEntries(kept)));
    }
    const told = refusals.filter(({ isSecret }) => !isSecret);
    if (told.length === 0) return;
    this.read();
    const { today, kept } = this;
    const now = Date.now();
    const sites = new Map(kept.sites.map((site) => [site.hostname, site]));
    for (const { url } of told) {
      const hostname = hostnameOf(url);
      if (!hostname) continue;
      const blockedCount = (sites.get(hostname)?.blockedCount ?? 0) + 1;
      sites.set(hostname, { hostname, url, lastSeenAt: now, lastBlockedAt: now, blockedCount });
    }
    this.write({
      day: dayOf(now),
      today: today + told.length,
      sites: [...sites.values()].sort(bySight).slice(0, maxSites),
    });
  }

  @action private write(kept: Kept) {
    this.kept = kept;
    if (this.keptUnder) this.runtime.baseStorage.set(this.keptUnder, JSON.stringify(kept));
  }
}

export function hostnameOf(url: string): string {
  return URL.canParse(url) ? new URL(url).hostname : "";
}

function bySight(a: AdblockSite, b: AdblockSite): number {
  const isLater = b.lastSeenAt - a.lastSeenAt || b.blockedCount - a.blockedCount;
  return isLater || a.hostname.localeCompare(b.hostname);
}

/** On the user's calendar. */
function dayOf(time: number): string {
  return new Date(time).toDateString();
}
