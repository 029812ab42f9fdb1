import { matchGlob, matchPatterns, withoutFragment } from "../../../shared/url/match-pattern.ts";
import type { PageDocument, World, WorldPlace } from "../../desktop/contract.ts";
import { log } from "./logger.ts";
import { type ContentScript, localizeStyle, type ScriptSource } from "./manifest.ts";
import type { OpenDocuments } from "./open-documents.ts";
import { readPackaged } from "./packaged-file.ts";
import type { RunningExtension } from "./running-extension.ts";
import {
  type FindFault,
  isMeant,
  joinParts,
  type NamedScript,
  onceRooted,
  runOnce,
  scriptsAmong,
} from "./start-script.ts";

interface Rule {
  script: ContentScript;
  wanted: RegExp;
  unwanted: RegExp;
}

/** The scripts and styles that an extension has for the documents of sites. */
export class ContentScripts {
  private scripts: ContentScript[] = [];
  private rules: Rule[] = [];

  constructor(
    private readonly extension: RunningExtension,
    readonly world: World,
    private readonly documents: OpenDocuments,
    private readonly findFault: FindFault,
    /** Of those that an extension has. */
    private readonly name = "",
  ) {}

  /** Nothing waits in documents any more until `apply` has looked anew, which an earlier call can't bring back. */
  withdraw() {
    this.rules = [...this.rules];
    this.world.setStartScript(null);
    this.world.setSiteScript(null);
  }

  /** Without others it looks anew which sites they may act on. */
  async apply(scripts = this.scripts) {
    this.scripts = scripts;
    const { hosts, closed } = this.extension.sites;
    const rules = scripts.map((script) => {
      const { matches = [], exclude_matches = [], include_globs, exclude_globs = [] } = script;
      const globs = include_globs ? `(?=${anyOf(include_globs.map(matchGlob)).source})` : "";
      const reach = script.needsHost ? `(?=${hosts.source})` : "";
      return {
        script,
        wanted: new RegExp(`${reach}${globs}${matchPatterns(matches).source}`, "s"),
        unwanted: anyOf([closed, matchPatterns(exclude_matches), ...exclude_globs.map(matchGlob)]),
      };
    });
    this.rules = rules;
    const start = await this.startScript("ISOLATED");
    const siteStart = await this.startScript("MAIN");
    // The user may have chosen other sites meanwhile.
    if (this.rules !== rules) return;
    this.world.setStartScript(start && runOnce(`${this.extension.id} ${this.name}`, start));
    this.world.setSiteScript(siteStart);
  }

  /** `isMissed` when nothing of the extension waited in the document as it began. */
  async run(document: PageDocument, stage: "begun" | "parsed", tabId?: number, isMissed = false) {
    const { sites } = this.extension;
    const due = this.rules.filter(({ script, wanted, unwanted }) => {
      const url = this.addressFor(script, document);
      const isHere = script.all_frames || document.parentFrameId === null;
      return isHere && wanted.test(url) && !unwanted.test(url) && sites.isOpen(url, tabId);
    });
    const isLate = (script: ContentScript) =>
      // Where it is let in for this tab alone, nothing waits in the document. What waits in its own world comes by itself.
      script.run_at === "document_start" &&
      ((isMissed && script.world === "MAIN") || !sites.isOpen(this.addressFor(script, document)));
    for (const { script } of due) {
      const isDue = stage === "begun" ? isLate(script) : script.run_at !== "document_start";
      const files = { css: stage === "begun" ? script.css : [], js: isDue ? script.js : [] };
      await this.runFiles(document, files, script.world);
    }
  }

  /** Of an empty frame that of the document around it, for scripts that want such frames too. */
  private addressFor(script: ContentScript, document: PageDocument): string {
    const isMade = script.match_origin_as_fallback
      ? /^(about|blob|data):/
      : script.match_about_blank
        ? /^about:/
        : /(?!)/;
    const isOfSite = isMade.test(document.url);
    return withoutFragment(isOfSite ? this.documents.siteUrlOf(document) : document.url);
  }

  /** What must come before a site's own scripts waits in each document, and looks there whether it is meant. */
  private async startScript(world: "ISOLATED" | "MAIN"): Promise<string | null> {
    const { mode, sites } = this.extension.sites.access;
    const early = this.rules.filter(
      ({ script: { run_at, js, world: wanted = "ISOLATED" } }) =>
        run_at === "document_start" && js?.length && wanted === world,
    );
    if (mode === "on-click" || early.length === 0) return null;
    const parts = await Promise.all(
      early.map(async ({ script, wanted, unwanted }) => {
        const files = await Promise.all((script.js ?? []).map((file) => this.named(file)));
        const { all_frames, match_about_blank, match_origin_as_fallback } = script;
        const isOnPageOnly = !all_frames;
        // The extension may have written a text there, which would run in each document.
        const isForEmpty = Boolean(match_about_blank || match_origin_as_fallback);
        const open = mode === "all-sites" ? null : JSON.stringify(sites);
        const condition = `(${isMeant})(${[wanted, unwanted, isOnPageOnly, isForEmpty, open]})`;
        const scripts = await scriptsAmong(files, this.findFault, this.warn);
        return { condition, files: scripts };
      }),
    );
    const filled = parts.filter(({ files }) => files.length > 0);
    return filled.length ? onceRooted(joinParts(filled)) : null;
  }

  async runFiles(
    document: PageDocument,
    { css = [], js = [] }: Pick<ContentScript, "css" | "js">,
    world: ContentScript["world"] = "ISOLATED",
  ) {
    if (css.length + js.length === 0) return;
    const beside = css.length || world === "ISOLATED" ? await this.world.enter(document) : null;
    for (const file of css)
      if (beside) await addStyle(beside, await this.found(this.readStyle(file)));
    const place = world === "MAIN" ? document : beside;
    for (const file of js) if (place) await this.runIn(place, await this.named(file));
  }

  /** As in Chrome, one that throws has no result, and keeps no other from its work. Rejects when the document has gone. */
  async runIn(place: Pick<WorldPlace, "run">, { name, code }: NamedScript, hasResult = false) {
    // What other scripts end with is nobody's answer.
    const end = hasResult ? "" : ";undefined\n";
    const address = URL.parse(name, this.extension.baseUrl)?.href;
    try {
      return await place.run(`${code}\n${end}//# sourceURL=${address}`);
    } catch (error) {
      if (!(await place.run("true").catch(() => false))) throw error;
      this.warn(`${name}: ${(error as Error).message}`);
      return undefined;
    }
  }

  async readStyle(file: string): Promise<string> {
    return localizeStyle(await this.read(file), this.extension);
  }

  /** One that is missing keeps no other from its work. */
  private found(text: Promise<string>): Promise<string> {
    return text.catch(({ message }: Error) => {
      this.warn(message);
      return "";
    });
  }

  private readonly warn = (message: string) =>
    log({ level: "warn", source: this.extension.source.name, message });

  private async named(script: ScriptSource): Promise<NamedScript> {
    return { name: nameOf(script), code: await this.found(this.read(script)) };
  }

  readonly read = async (script: ScriptSource): Promise<string> => {
    const { file, code } = typeof script === "string" ? { file: script, code: "" } : script;
    if (file === undefined) return code ?? "";
    return String(await readPackaged(this.extension.source.folder, file));
  };
}

export const nameOf = (script: ScriptSource) =>
  typeof script === "string" ? script : (script.file ?? script.name ?? "script");

/** Adopted, since a site's policy refuses what is written into the document. */
export function addStyle(place: WorldPlace, css: string) {
  const text = JSON.stringify(css);
  return place.run(`{
    const sheet = new CSSStyleSheet();
    sheet.replaceSync(${text});
    document.adoptedStyleSheets.push(sheet);
    (globalThis.addedStyles ??= new Map()).set(${text}, sheet);
  }`);
}

export function removeStyle(place: WorldPlace, css: string) {
  return place.run(`{
    const sheet = globalThis.addedStyles?.get(${JSON.stringify(css)});
    document.adoptedStyleSheets = document.adoptedStyleSheets.filter((one) => one !== sheet);
  }`);
}

const anyOf = (patterns: RegExp[]) =>
  patterns.length ? new RegExp(patterns.map(({ source }) => source).join("|"), "s") : /(?!)/;
