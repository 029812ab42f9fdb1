import { setTimeout as wait } from "node:timers/promises";
import type { PageRequest } from "#platform/desktop/contract.ts";
import type { AdblockSettings } from "#shared/types/browser-engine.ts";
import { type IsListed, readRules } from "./adblock-rules.ts";
import type { Adblock, BrowserEngineHooks } from "./contract.ts";
import type { EngineTabs } from "./engine-tabs.ts";
import type { RequestRules } from "./request-rules.ts";

/** A list is some megabytes long. */
const fetchMs = 60_000;

/** What the first page of all loads waits as long for the rules. */
const firstRulesMs = 3000;

/** Refuses what filter lists name. */
export class EngineAdblock implements Adblock {
  private isListed: IsListed | null = null;
  private rulesArtifactId: string | null = null;
  private kept: Promise<void> | null = null;
  private firstRules: Promise<unknown> | null = null;
  private stopWaiting = () => {};
  /** The rules are there, or can't be had for now. */
  private readonly isSettled = new Promise<void>((resolve) => {
    this.stopWaiting = resolve;
  });

  constructor(
    private readonly rules: RequestRules,
    private readonly hooks: BrowserEngineHooks,
    private readonly tabs: EngineTabs,
  ) {}

  async fetchFilterLists(urls: string[]): Promise<string[]> {
    try {
      return await Promise.all(urls.map(fetchText));
    } catch (error) {
      this.stopWaiting();
      throw error;
    }
  }

  async updateSerializedRules(bytes: Uint8Array, rulesArtifactId: string): Promise<void> {
    try {
      this.isListed = await readRules(bytes);
      this.rulesArtifactId = rulesArtifactId;
    } finally {
      this.stopWaiting();
    }
    await this.hooks.adblockRules.write(bytes);
  }

  async getRulesArtifactId(): Promise<string | null> {
    await this.readKeptRules();
    return this.rulesArtifactId;
  }

  updateSettings({ partition, enabled, allowlist }: AdblockSettings) {
    const allowed = new Set(allowlist);
    const refuses = (request: PageRequest) => this.refuses(request, allowed);
    this.rules.set(partition, "ad blocker", enabled ? refuses : null);
  }

  private refuses(request: PageRequest, allowed: Set<string>): boolean | Promise<boolean> {
    if (request.type === "page") return false;
    // The page's address may still be that of the document before.
    const site = request.isMainFrame ? request.documentUrl : request.page.getURL();
    if (allowed.has(hostOf(site))) return false;
    if (this.isListed) return this.block(request, site, this.isListed);
    this.firstRules ??= this.awaitRules();
    return this.firstRules.then(() => !!this.isListed && this.block(request, site, this.isListed));
  }

  private block(request: PageRequest, site: string, isListed: IsListed): boolean {
    if (!isListed(request)) return false;
    this.tell(request, site);
    return true;
  }

  private tell({ page, url }: PageRequest, pageUrl: string) {
    const tab = this.tabs.all.find(({ view }) => view?.page === page);
    tab?.events.tell("adblock_blocked", { url, pageUrl });
  }

  private async awaitRules() {
    await this.readKeptRules();
    const isLate = wait(firstRulesMs, null, { ref: false });
    if (!this.isListed) await Promise.race([this.isSettled, isLate]);
  }

  private readKeptRules(): Promise<void> {
    this.kept ??= this.adoptKeptRules();
    return this.kept;
  }

  /** Rules that another version of the program has written may not be readable. */
  private async adoptKeptRules() {
    const kept = await this.hooks.adblockRules.read().catch(() => null);
    const isListed = kept && (await readRules(kept.bytes).catch(() => null));
    if (!isListed || this.isListed) return;
    this.isListed = isListed;
    this.rulesArtifactId = kept.rulesArtifactId;
  }
}

async function fetchText(url: string): Promise<string> {
  const response = await fetch(url, { signal: AbortSignal.timeout(fetchMs) });
  if (!response.ok) throw new Error(`${url} answers ${response.status}`);
  return response.text();
}

function hostOf(url: string): string {
  return URL.canParse(url) ? new URL(url).hostname : "";
}
