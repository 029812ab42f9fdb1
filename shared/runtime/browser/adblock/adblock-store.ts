/*
 * Joins the user's blocking preferences, the hosts that may load everything and the record of what
 * was blocked into one observable store. Refusals arrive from the shell through the bridge, are
 * matched to an open tab and noted in the activity, from which the counts, labels and recent sites
 * are derived. Changes by the user go to the preferences or the allowed hosts, and the page guard
 * watches both to tell the shell. `init` starts the listening, and `close` ends it.
 */
import { plural, t } from "@lingui/core/macro";
import { action, computed, observable, reaction } from "mobx";
import { formatCount } from "../../../locale/number-texts.ts";
import type { BrowserBridge } from "../../../types/browser-bridge.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";
import type { PagePlace } from "../pages/page-place.ts";
import type { WebPage } from "../pages/web-page.ts";
import { AdblockActivity, type AdblockSite, hostnameOf } from "./adblock-activity.ts";
import { AdblockPreferences } from "./adblock-preferences.ts";
import { AllowedHosts } from "./allowed-hosts.ts";
import { PageGuard } from "./page-guard.ts";

export interface AdblockActivityEntry extends AdblockSite {
  title: string;
  subtitle: string;
  allowlisted: boolean;
}

const maxBadgeCount = 99;

/** What the user lets web pages load, and what was kept from them. */
export class AdblockStore implements RuntimeModule {
  /** Names each refused request in the console. */
  @observable accessor loggingEnabled = false;
  private readonly preferences: AdblockPreferences;
  private readonly allowed: AllowedHosts;
  private readonly activity: AdblockActivity;
  private readonly pageGuard: PageGuard;
  private readonly disposers = new Disposers();

  constructor(
    private readonly runtime: AppRuntime,
    private readonly bridge: BrowserBridge,
  ) {
    // The order matters: the allowed hosts are built on the preferences, and the page guard takes
    // both.
    this.preferences = new AdblockPreferences(runtime);
    this.allowed = new AllowedHosts(this.preferences);
    this.activity = new AdblockActivity(runtime);
    this.pageGuard = new PageGuard(runtime, bridge, this.preferences, this.allowed);
  }

  init() {
    const { session, space } = this.runtime;
    this.disposers.add(
      this.bridge.onAdblockBlocked((refusal) => this.noteBlocked(refusal)),
      reaction(
        () => [session.activeSession, space.currentSpaceId],
        ([, spaceId]) => {
          // Runs once at `init` and again whenever the session or the space changes. The activity
          // is reopened even when no space is open, but the lists are refreshed only for a space.
          this.activity.reopen();
          if (spaceId) this.pageGuard.refreshWhenIdle();
        },
        { fireImmediately: true },
      ),
    );
  }

  close() {
    // The listeners go first, so that no refusal or change of space reaches the parts closed
    // below.
    this.disposers.dispose();
    this.pageGuard.close();
    this.preferences.close();
    this.activity.close();
  }

  // ---- what pages may load

  get enabled(): boolean {
    return this.preferences.enabled;
  }

  toggle() {
    this.preferences.setEnabled(!this.enabled);
  }

  @action toggleLogging() {
    this.loggingEnabled = !this.loggingEnabled;
  }

  @computed get sortedAllowlist(): readonly string[] {
    return [...this.preferences.allowlist].sort();
  }

  toggleAllowlist(hostname: string) {
    // Hosts are matched exactly as members of a set, so `A.Example` has to toggle the same entry
    // as `a.example`.
    this.allowed.toggle(hostname.toLowerCase());
  }

  isTabAllowlisted(browserTabId: string): boolean {
    const page = this.pageOf(browserTabId);
    // The page itself serves as the options, of which `incognito` is read: an incognito page is
    // judged with the temporary changes, any other by the saved list alone.
    return this.allowed.of(page).has(hostOf(page));
  }

  toggleTabAllowlist(browserTabId: string) {
    const page = this.pageOf(browserTabId);
    const hostname = hostOf(page);
    // On an incognito page this changes only the temporary set and leaves the saved allowlist as
    // it was.
    if (hostname) this.allowed.toggle(hostname, page);
  }

  /** Has the shell know what pages may load, before one opens there. */
  guard(place: PagePlace, isIncognito: boolean): Promise<void> {
    return this.pageGuard.guard(place, isIncognito);
  }

  // ---- what was blocked in a tab

  blockedCount(browserTabId: string): number {
    const { hostname, count = 0 } = this.activity.counts.get(browserTabId) ?? {};
    // A count belongs to the host it was noted for. If 12 requests were blocked on `a.example` and
    // the tab has moved to `b.example`, this gives 0 rather than 12.
    return hostname === hostOf(this.pageOf(browserTabId)) ? count : 0;
  }

  shouldShowBadge(browserTabId: string): boolean {
    // An allowlisted site keeps its badge even while blocking is off everywhere.
    return this.enabled || this.isTabAllowlisted(browserTabId);
  }

  badgeCountLabel(browserTabId: string): string {
    const count = this.blockedCount(browserTabId);
    // 99 is still shown as "99", while 100 becomes "99+".
    return count > maxBadgeCount ? `${maxBadgeCount}+` : String(count);
  }

  displayHostname(browserTabId: string): string {
    return hostOf(this.pageOf(browserTabId)) || t`Unknown site`;
  }

  panelSubtitle(browserTabId: string): string {
    // Comes before the count, since a site may have had requests blocked before it was
    // allowlisted.
    if (this.isTabAllowlisted(browserTabId)) return t`Shields are down for this site`;
    const count = this.blockedCount(browserTabId);
    if (count === 0) return t`No trackers or ads blocked`;
    return plural(count, { one: "# tracker & ad blocked", other: "# trackers & ads blocked" });
  }

  // ---- what was blocked at all

  get blockedTodayLabel(): string {
    return formatCount(this.activity.today);
  }

  @computed get recentActivity(): readonly AdblockActivityEntry[] {
    const { allowlist } = this.preferences;
    return this.activity.sites.map((site) => ({
      ...site,
      title: site.hostname.replace(/^www\./, ""),
      subtitle: site.url,
      allowlisted: allowlist.has(site.hostname),
    }));
  }

  get totalActivitySites(): number {
    return this.activity.sites.length;
  }

  clearActivity() {
    this.activity.clearSites();
  }

  private noteBlocked(refusal: { browserTabId: string; url: string; pageUrl: string }) {
    const { browserTabId, pageUrl } = refusal;
    const page = this.pageOf(browserTabId);
    // Without its page a refusal can't be told to be incognito or not, so it is neither counted
    // nor logged.
    if (!page) return;
    const { incognito: isSecret } = page;
    this.activity.note({ browserTabId, url: pageUrl, isSecret });
    // Addresses from incognito pages stay out of the console even while logging is on.
    if (this.loggingEnabled && !isSecret) console.info("[adblock]", refusal.url, "in", pageUrl);
  }

  private pageOf(browserTabId: string): WebPage | undefined {
    return this.runtime.browser.viewTabs.get(browserTabId);
  }
}

function hostOf({ url = "" }: Partial<WebPage> = {}): string {
  return hostnameOf(url);
}
