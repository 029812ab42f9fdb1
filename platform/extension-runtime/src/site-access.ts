import type { SiteAccess } from "../../../shared/types/extensions.ts";
import { matchPatterns, withoutFragment } from "../../../shared/url/match-pattern.ts";
import type { Manifest } from "./manifest.ts";

/** Which sites an extension reaches: those that its manifest names, as far as the user lets it. */
export class ExtensionSites {
  /** In which it was called by its button, each until it shows another site. */
  private readonly invoked = new Map<number, string>();
  private readonly hosts: RegExp;

  constructor(
    manifest: Manifest,
    public access: SiteAccess,
  ) {
    this.hosts = matchPatterns(manifest.host_permissions ?? []);
  }

  /** Whether it may act on a page there, as far as the user is concerned. */
  isOpen(url: string, tabId?: number): boolean {
    if (!URL.canParse(url)) return false;
    const { origin } = new URL(url);
    if (tabId !== undefined && this.invoked.get(tabId) === origin) return true;
    const { mode, sites } = this.access;
    return mode === "all-sites" || (mode === "this-site" && sites.includes(origin));
  }

  /** Whether it may ask that host, and run what it likes there. */
  mayReach(url: string, tabId?: number): boolean {
    const isInvoked = tabId !== undefined && this.invoked.has(tabId);
    return this.isOpen(url, tabId) && (isInvoked || this.hosts.test(withoutFragment(url)));
  }

  /** The user has pressed its button there. */
  invoke(tabId: number, url: string) {
    this.invoked.set(tabId, new URL(url).origin);
  }

  /** A tab shows another page. */
  note(tabId: number, url: string) {
    const isSame = URL.canParse(url) && new URL(url).origin === this.invoked.get(tabId);
    if (!isSame) this.invoked.delete(tabId);
  }
}
