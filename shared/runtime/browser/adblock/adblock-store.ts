import { plural, t } from "@lingui/core/macro";
import { action, computed, observable } from "mobx";
import { formatCount } from "../../../locale/number-texts.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";
import type { WebPage } from "../pages/web-page.ts";
import { AdblockActivity, type AdblockSite, hostnameOf } from "./adblock-activity.ts";
import { AdblockPreferences } from "./adblock-preferences.ts";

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
  protected readonly preferences: AdblockPreferences;
  protected readonly activity: AdblockActivity;
  /** Hosts whose rule incognito pages have turned round, until the last of these closes. */
  private readonly secretChanges = observable.set<string>();

  constructor(protected readonly runtime: AppRuntime) {
    this.preferences = new AdblockPreferences(runtime);
    this.activity = new AdblockActivity(runtime);
  }

  init() {}

  close() {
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
    this.preferences.setAllowlist(changed(this.preferences.allowlist, [hostname.toLowerCase()]));
  }

  isTabAllowlisted(browserTabId: string): boolean {
    const page = this.pageOf(browserTabId);
    return this.allowedHosts(page?.incognito === true).has(hostOf(page));
  }

  @action toggleTabAllowlist(browserTabId: string) {
    const page = this.pageOf(browserTabId);
    const hostname = hostOf(page);
    if (!hostname) return;
    if (!page?.incognito) return this.toggleAllowlist(hostname);
    if (!this.secretChanges.delete(hostname)) this.secretChanges.add(hostname);
  }

  // ---- what was blocked in a tab

  blockedCount(browserTabId: string): number {
    const { hostname, count = 0 } = this.activity.counts.get(browserTabId) ?? {};
    return hostname === hostOf(this.pageOf(browserTabId)) ? count : 0;
  }

  shouldShowBadge(browserTabId: string): boolean {
    return this.enabled || this.isTabAllowlisted(browserTabId);
  }

  badgeCountLabel(browserTabId: string): string {
    const count = this.blockedCount(browserTabId);
    return count > maxBadgeCount ? `${maxBadgeCount}+` : String(count);
  }

  displayHostname(browserTabId: string): string {
    return hostOf(this.pageOf(browserTabId)) || t`Unknown site`;
  }

  panelSubtitle(browserTabId: string): string {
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

  // ---- for the window's pages

  protected readonly allowedHosts = (isSecret: boolean): ReadonlySet<string> => {
    const { allowlist } = this.preferences;
    return isSecret ? changed(allowlist, this.secretChanges) : allowlist;
  };

  @action protected forgetSecrets() {
    this.secretChanges.clear();
  }

  protected noteBlocked(refusal: { browserTabId: string; url: string; pageUrl: string }) {
    const { browserTabId, pageUrl } = refusal;
    const page = this.pageOf(browserTabId);
    if (!page) return;
    const { incognito: isSecret } = page;
    this.activity.note({ browserTabId, url: pageUrl, isSecret });
    if (this.loggingEnabled && !isSecret) console.info("[adblock]", refusal.url, "in", pageUrl);
  }

  private pageOf(browserTabId: string): WebPage | undefined {
    return this.runtime.browser.viewTabs.get(browserTabId);
  }
}

function hostOf({ url = "" }: Partial<WebPage> = {}): string {
  return hostnameOf(url);
}

/** The hosts without those that turn round, and with those of them that were not there. */
function changed(hosts: ReadonlySet<string>, turned: Iterable<string>): Set<string> {
  const result = new Set(hosts);
  for (const host of turned) if (!result.delete(host)) result.add(host);
  return result;
}
