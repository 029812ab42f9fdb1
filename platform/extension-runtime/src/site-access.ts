import type { SiteAccess } from "../../../shared/types/extensions.ts";
import { matchPatterns, withoutFragment } from "../../../shared/url/match-pattern.ts";
import { programDomains } from "../../../shared/url/scheme-url.ts";
import type { RuntimeOptions } from "../contract.ts";
import type { Manifest } from "./manifest.ts";

/**
 * Where no extension does anything, whatever the user lets it: in pages of the program and of other extensions, and in
 * the store, which says what the user is about to install.
 */
export function closedSites({ storeHost, ownServers }: RuntimeOptions): RegExp {
  const hosts = [...programDomains.map((domain) => `*.${domain}`), storeHost];
  return matchPatterns([...hosts.map((host) => `*://${host}/*`), ...ownServers]);
}

/** Which sites an extension reaches: those that its manifest names, as far as the user lets it. */
export class ExtensionSites {
  /** Tabs in which the user has called it, each until it shows another site. */
  private readonly invoked = new Map<number, string>();
  hosts!: RegExp;
  /** Of those that the manifest lists as optional, by their patterns. */
  granted: readonly string[] = [];
  private readonly hasActiveTab: boolean;
  private hasAll = false;

  constructor(
    private readonly manifest: Manifest,
    public access: SiteAccess,
    readonly closed: RegExp,
  ) {
    this.grant([]);
    this.hasActiveTab = manifest.permissions?.includes("activeTab") ?? false;
  }

  grant(patterns: readonly string[]) {
    this.granted = patterns;
    const all = [...(this.manifest.host_permissions ?? []), ...patterns];
    this.hosts = matchPatterns(all);
    this.hasAll = all.includes("<all_urls>");
  }

  isClosed(url: string): boolean {
    return this.closed.test(`${URL.parse(url)?.origin}/`);
  }

  /** Whether it may act on a page there, as far as the user is concerned. */
  isOpen(url: string, tabId?: number): boolean {
    if (!URL.canParse(url) || this.isClosed(url)) return false;
    if (this.isInvoked(url, tabId)) return true;
    const { mode, sites } = this.access;
    return mode === "all-sites" || (mode === "this-site" && sites.includes(new URL(url).origin));
  }

  /** Whether it may ask that host, and run what it likes there. */
  mayReach(url: string, tabId?: number): boolean {
    if (this.isGranted(url, tabId)) return true;
    // As a browser reads it: the host of "http://one?.two/" is "one".
    const { href = "" } = URL.parse(url) ?? {};
    return this.isOpen(url, tabId) && this.hosts.test(withoutFragment(href));
  }

  /** A picture of a page shows the frames of other sites in it, too. */
  mayPicture(url: string, tabId: number): boolean {
    return this.isGranted(url, tabId) || (this.hasAll && this.mayReach(url, tabId));
  }

  /** The user has called it there, as by its button. */
  invoke(tabId: number, url: string) {
    if (/^https?:/.test(url) && !this.isClosed(url)) this.invoked.set(tabId, new URL(url).origin);
  }

  /** A tab shows another page. */
  note(tabId: number, url: string) {
    if (!this.isInvoked(url, tabId)) this.invoked.delete(tabId);
  }

  private isGranted(url: string, tabId?: number): boolean {
    return this.hasActiveTab && this.isInvoked(url, tabId);
  }

  private isInvoked(url: string, tabId = -1): boolean {
    return this.invoked.has(tabId) && URL.parse(url)?.origin === this.invoked.get(tabId);
  }
}
