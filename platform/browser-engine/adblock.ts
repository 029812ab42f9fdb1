import { setTimeout as wait } from "node:timers/promises";
import installed from "@ghostery/adblocker/package.json" with { type: "json" };
import type { FetchRule, PageRequest, RequestDecision } from "#platform/desktop/contract.ts";
import { fetchWeb } from "#shared/device/fetch-web.ts";
import type { AdblockSettings } from "#shared/types/browser-engine.ts";
import type { Adblock, BrowserEngineHooks } from "./contract.ts";
import type { EngineTabs } from "./engine-tabs.ts";
import type { ListRule } from "./list-rule.ts";
import type { RequestRules } from "./request-rules.ts";

/** A list is some megabytes long. */
const fetchMs = 60_000;

/** What the first page of all loads waits as long for the rules. */
const firstRulesMs = 3000;

/** Refuses what filter lists name, or answers it with what replaces it. */
export class EngineAdblock implements Adblock {
  private listRule: ListRule | null = null;
  /** The same for Chromium. */
  private program: Omit<FetchRule, "allowedHosts"> | null = null;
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

  async fetchFilterLists(urls: string[]): Promise<(string | null)[]> {
    const texts = await Promise.all(urls.map((url) => fetchText(url).catch(() => null)));
    if (texts.every((text) => text === null)) this.stopWaiting();
    return texts;
  }

  async fetchResources(): Promise<string> {
    const { fetchResources } = await import("@ghostery/adblocker");
    // They run in web pages, so they are those of the installed version, and not what its authors wrote last.
    return fetchResources((url) => fetchFile(url.replace("/master/", `/${installed.gitHead}/`)));
  }

  async updateSerializedRules(bytes: Uint8Array, rulesArtifactId: string): Promise<void> {
    try {
      this.adopt(bytes, rulesArtifactId, await this.loadProgram());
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
    const decide = (request: PageRequest) => this.decide(request, allowed);
    const fetchRule = () => this.program && { ...this.program, allowedHosts: allowlist };
    this.rules.set(partition, "ad blocker", enabled ? decide : null, fetchRule);
  }

  /** Large, and of no use to who opens no web page. */
  private async loadProgram() {
    const script = this.hooks.readListRule().catch(() => null);
    return { ...(await import("./list-rule.ts")), script: await script };
  }

  private adopt(
    bytes: Uint8Array,
    rulesArtifactId: string,
    { readRules, script }: Awaited<ReturnType<EngineAdblock["loadProgram"]>>,
  ) {
    this.listRule = readRules(bytes);
    this.rulesArtifactId = rulesArtifactId;
    // Without the script all that is fetched waits.
    const source = `(() => { ${script}\nreturn listRule.readRules })()`;
    const onRefused = (request: PageRequest) => this.tell(request, siteOf(request));
    this.program = script ? { source, data: bytes, onRefused } : null;
    this.rules.renew();
  }

  private decide(
    request: PageRequest,
    allowed: Set<string>,
  ): RequestDecision | Promise<RequestDecision> {
    if (request.type === "page") return false;
    const site = siteOf(request);
    if (allowed.has(hostOf(site))) return false;
    if (this.listRule) return this.block(request, site, this.listRule);
    this.firstRules ??= this.awaitRules();
    return this.firstRules.then(() => !!this.listRule && this.block(request, site, this.listRule));
  }

  private block(request: PageRequest, site: string, listRule: ListRule): RequestDecision {
    const decision = listRule(request);
    if (decision) this.tell(request, site);
    return decision;
  }

  private tell({ page, url }: PageRequest, pageUrl: string) {
    const tab = this.tabs.all.find(({ view }) => view?.page === page);
    tab?.events.tell("adblock_blocked", { url, pageUrl });
  }

  private async awaitRules() {
    await this.readKeptRules();
    const isLate = wait(firstRulesMs, null, { ref: false });
    if (!this.listRule) await Promise.race([this.isSettled, isLate]);
  }

  private readKeptRules(): Promise<void> {
    this.kept ??= this.adoptKeptRules();
    return this.kept;
  }

  private async adoptKeptRules() {
    const kept = await this.hooks.adblockRules.read().catch(() => null);
    if (!kept) return;
    const program = await this.loadProgram();
    if (this.listRule) return;
    try {
      this.adopt(kept.bytes, kept.rulesArtifactId, program);
    } catch {
      // Another version of the program has written them.
    }
  }
}

async function fetchText(url: string): Promise<string> {
  return (await fetchFile(url)).text();
}

async function fetchFile(url: string): Promise<Response> {
  const response = await fetchWeb(new URL(url), { signal: AbortSignal.timeout(fetchMs) });
  if (!response.ok) throw new Error(`${url} answers ${response.status}`);
  return response;
}

/** The page's address may still be that of the document before. */
const siteOf = ({ isMainFrame, documentUrl, page }: PageRequest) =>
  isMainFrame ? documentUrl : page.getURL();

function hostOf(url: string): string {
  return URL.canParse(url) ? new URL(url).hostname : "";
}
