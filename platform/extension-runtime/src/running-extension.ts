import { join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import type { SiteAccess } from "../../../shared/types/extensions.ts";
import { fromPageUrl, schemeUrl, toPageUrl } from "../../../shared/url/scheme-url.ts";
import type { PageDocument } from "../../desktop/contract.ts";
import type { ExtensionMenuItem } from "../contract.ts";
import { Alarms } from "./alarms.ts";
import apiContract from "./chrome-api-contract.json" with { type: "json" };
import type { ContentScripts } from "./content-scripts.ts";
import type { ExtensionContext } from "./extension-context.ts";
import { ExtensionStorage } from "./extension-storage.ts";
import type { ReadExtension } from "./manifest.ts";
import type { ContextKind, ExtensionInfo } from "./protocol.ts";
import { asContentScript, type RegisteredScript, RegisteredScripts } from "./registered-scripts.ts";
import { ExtensionSites } from "./site-access.ts";
import type { TalkingSites } from "./talking-sites.ts";
import type { UserScripts } from "./user-scripts.ts";

const permissionOf: Record<string, string | null> = apiContract;

/** These alone are there for scripts in documents of sites. */
const talk = ["runtime.connect", "runtime.sendMessage", "runtime.onMessage"];
const forSites = {
  content: [...talk, "runtime.onConnect", "extension", "i18n", "storage"],
  user: talk,
  site: ["runtime.connect", "runtime.sendMessage"],
};

/** A worker that has not begun by then will hear nothing either. A busy machine takes its time for twenty of them. */
const slowestStartMs = 60_000;

/** As Chromium has it for pages. */
const pressLastsMs = 5000;

/** An extension in one partition, and where its code runs. */
export class RunningExtension {
  readonly contexts = new Set<ExtensionContext>();
  readonly sites: ExtensionSites;
  readonly storage: ExtensionStorage;
  readonly alarms: Alarms;
  readonly baseUrl: string;
  readonly menuItems = new Map<string, ExtensionMenuItem>();
  /** Keys that the user has chosen in place of its own, by the names of its commands. */
  shortcuts: Record<string, string> = {};
  /** By `chrome.scripting`. */
  readonly registered = new RegisteredScripts(
    (script) => this.scripts.read(script),
    () => this.saveScripts(),
  );
  /** Documents that begin from now on get its scripts. */
  hasBegun = false;
  scripts!: ContentScripts;
  userScripts!: UserScripts;
  /** Null when its manifest lists none. */
  talkingSites: TalkingSites | null = null;
  /** Events and messages wait for it: the worker has to listen first. */
  started: Promise<void> = Promise.resolve();
  private calledAt = Number.NEGATIVE_INFINITY;
  private hasAsked = false;
  private readonly awaited = new Map<string, () => void>();
  private isStarting = false;
  private tellStart = () => {};

  constructor(
    readonly source: ReadExtension,
    storageFolder: string,
    sessionValues: Record<string, unknown>,
    access: SiteAccess,
    /** By its user. */
    readonly installedAt: number,
    closed: RegExp,
  ) {
    this.sites = new ExtensionSites(source.manifest, access, closed);
    this.baseUrl = schemeUrl("chrome-extension", source.id);
    const folder = join(storageFolder, source.id);
    this.storage = new ExtensionStorage(folder, sessionValues, (area, changes, isOpen) => {
      const mayHear = ({ isInSite }: ExtensionContext) => isOpen || !isInSite;
      this.tell("storage.onChanged", [changes, area], mayHear);
      this.tell(`storage.${area}.onChanged`, [changes], mayHear);
    });
    this.expectStart();
    this.alarms = new Alarms(this.storage.kept, (alarm) =>
      this.started.then(() => this.tell("alarms.onAlarm", [alarm])),
    );
  }

  get id(): string {
    return this.source.id;
  }

  async begin(scripts: ContentScripts, userScripts: UserScripts) {
    this.scripts = scripts;
    this.userScripts = userScripts;
    const { menuItems = [], contentScripts = [], grantedHosts = [] } = await this.readKept();
    this.sites.grant(grantedHosts as string[]);
    for (const item of menuItems as ExtensionMenuItem[]) this.menuItems.set(item.id, item);
    this.registered.restore(contentScripts as RegisteredScript[]);
    await Promise.all([this.applyScripts(), userScripts.begin(), this.alarms.begin()]);
    this.hasBegun = true;
  }

  /** Another version registers anew what it needs: scripts of the last one may name files that are gone. */
  private async readKept() {
    const { kept } = this.storage;
    const values = await kept.read();
    if (values.version === undefined || values.version === this.source.manifest.version)
      return values;
    for (const name of ["menuItems", "contentScripts", "userScripts", "alarms"])
      delete values[name];
    await kept.save();
    return values;
  }

  private async saveScripts() {
    const { kept } = this.storage;
    (await kept.read()).contentScripts = this.registered.all.filter(
      ({ persistAcrossSessions }) => persistAcrossSessions !== false,
    );
    await Promise.all([kept.save(), this.applyScripts()]);
  }

  /** Whoever may act there now does from the next document on. What waits for others goes before anything is read. */
  async setAccess(access: SiteAccess, granted = this.sites.granted) {
    const { scripts, sites, userScripts } = this;
    const isOther = !isDeepStrictEqual([access, granted], [sites.access, sites.granted]);
    sites.access = access;
    sites.grant(granted);
    if (isOther) for (const one of [scripts, ...userScripts.inWorlds]) one.withdraw();
    await Promise.all([scripts.apply(), userScripts.apply()]);
  }

  /** The user has agreed to them, or the extension has given others back. */
  async grantHosts(patterns: string[]) {
    const { kept } = this.storage;
    (await kept.read()).grantedHosts = patterns;
    await Promise.all([kept.save(), this.setAccess(this.sites.access, patterns)]);
  }

  async runScripts(
    document: PageDocument,
    stage: "begun" | "parsed",
    tabId?: number,
    isMissed = false,
  ) {
    await this.scripts.run(document, stage, tabId, isMissed);
    await this.userScripts.run(document, stage, tabId);
  }

  private applyScripts() {
    const { content_scripts = [] } = this.source.manifest;
    const registered = this.registered.all.map(asContentScript);
    return this.scripts.apply([...content_scripts, ...registered]);
  }

  async saveMenuItems() {
    (await this.storage.kept.read()).menuItems = [...this.menuItems.values()];
    await this.storage.kept.save();
  }

  end() {
    this.alarms.end();
    this.registered.end();
    this.scripts.world.close();
    this.userScripts.end();
    this.talkingSites?.world.close();
    this.tellStart();
  }

  get hasWorker(): boolean {
    return this.source.manifest.background?.service_worker !== undefined;
  }

  /** Its worker is about to run, or to come back. */
  expectStart() {
    if (!this.hasWorker || this.isStarting) return;
    this.isStarting = true;
    this.started = new Promise((resolve) => {
      this.tellStart = resolve;
    });
  }

  /** Its worker is on its way now. */
  limitStart() {
    const { tellStart } = this;
    const giveUp = () => {
      if (this.tellStart === tellStart) this.isStarting = false;
      tellStart();
    };
    setTimeout(giveUp, slowestStartMs).unref();
  }

  /** Resolves when the scripts of a page have run that is about to open. */
  whenPageListens(path: string): Promise<void> {
    return new Promise((resolve) => {
      this.awaited.set(path, resolve);
      setTimeout(resolve, slowestStartMs).unref();
    });
  }

  notePage(url: string) {
    const { pathname } = new URL(url);
    this.awaited.get(pathname)?.();
    this.awaited.delete(pathname);
  }

  /** Its worker runs and listens, for the first time since the program has started or once more. */
  async noteStart(isFirst: boolean) {
    this.isStarting = false;
    this.tellStart();
    const kept = await this.storage.kept.read();
    const { version } = this.source.manifest;
    const { version: previousVersion } = kept;
    if (isFirst && previousVersion) this.tell("runtime.onStartup", []);
    if (previousVersion === version) return;
    kept.version = version;
    await this.storage.kept.save();
    const details = previousVersion ? { reason: "update", previousVersion } : { reason: "install" };
    this.tell("runtime.onInstalled", [details]);
  }

  /** What the user has refused would come again without end, so each further question needs a press of theirs. */
  async askUser(ask: () => Promise<unknown>): Promise<unknown> {
    if (this.hasAsked && !this.isCalled) {
      throw new Error("This function must be called during a user gesture");
    }
    this.hasAsked = true;
    const answer = await ask();
    if (answer) this.hasAsked = false;
    return answer;
  }

  /** The user means it, as by its button, its keyword or a press in one of its pages. */
  noteCall() {
    this.calledAt = performance.now();
  }

  /** What it does now may be what the user waits for. */
  get isCalled(): boolean {
    return performance.now() - this.calledAt < pressLastsMs;
  }

  /** Whether it may know that a tab shows that address. */
  mayRead(url: string, tabId?: number): boolean {
    return toPageUrl(url).startsWith(this.baseUrl) || this.sites.mayReach(url, tabId);
  }

  has(permission: string): boolean {
    return this.permissions.includes(permission);
  }

  private get permissions(): string[] {
    const { permissions = [], optional_permissions = [] } = this.source.manifest;
    return [...permissions, ...optional_permissions];
  }

  /** Of a namespace or a member of one, be it called or listened to. */
  mayUse(path: string, kind: ContextKind): boolean {
    const isIn = (inner: string, outer: string) => `${inner}.`.startsWith(`${outer}.`);
    const members = kind === "worker" || kind === "page" ? null : forSites[kind];
    if (members?.every((one) => !isIn(path, one) && !isIn(one, path))) return false;
    const permission = permissionOf[path.split(".", 1)[0] ?? ""];
    if (permission === null || permission === undefined) return permission === null;
    // The one for request rules has a second form, and that for the system has parts.
    const forms = [permission, `${permission}WithHostAccess`];
    return this.permissions.some((one) => forms.includes(one) || one.startsWith(`${permission}.`));
  }

  infoFor(kind: ContextKind): ExtensionInfo {
    const { id, manifest, messages, language } = this.source;
    const namespaces = Object.keys(permissionOf).filter((name) => this.mayUse(name, kind));
    if (kind === "site") {
      return { id, baseUrl: this.baseUrl, manifest: {}, messages: {}, language, kind, namespaces };
    }
    return { id, baseUrl: this.baseUrl, manifest, messages, language, kind, namespaces };
  }

  /** The address of a page that stands for the extension itself, so it has to be one of its files. */
  ownPage(path: string): string {
    const url = new URL(path, this.baseUrl).href;
    if (!url.startsWith(this.baseUrl)) throw new Error(`"${path}" is no file of the extension.`);
    return fromPageUrl(url);
  }

  listensTo(event: string): boolean {
    return [...this.contexts].some(({ listens }) => listens.has(event));
  }

  /** Whether its worker and pages are there for what that context says. */
  hears({ extension: { id }, kind }: ExtensionContext): boolean {
    if (id === this.id) return true;
    const { externally_connectable = { ids: ["*"] } } = this.source.manifest;
    const { ids = [] } = externally_connectable;
    return !["user", "site"].includes(kind) && (ids.includes("*") || ids.includes(id));
  }

  /** To all that listen. */
  tell(event: string, values: unknown[], mayHear = (_: ExtensionContext) => true) {
    for (const context of this.contexts) {
      if (context.listens.has(event) && mayHear(context)) context.send("event", event, values);
    }
  }
}
