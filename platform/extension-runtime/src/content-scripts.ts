import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { matchGlob, matchPatterns, withoutFragment } from "../../../shared/url/match-pattern.ts";
import type { PageDocument, World, WorldPlace } from "../../desktop/contract.ts";
import type { ContentScript } from "./manifest.ts";
import type { RunningExtension } from "./running-extension.ts";

export type RegisteredScript = ContentScript & { id: string };

interface Rule {
  script: ContentScript;
  wanted: RegExp;
  unwanted: RegExp;
}

/** The scripts and styles that an extension has for the documents of sites. */
export class ContentScripts {
  /** Besides those of its manifest. */
  readonly registered = new Map<string, RegisteredScript>();
  private rules: Rule[] = [];

  constructor(
    private readonly extension: RunningExtension,
    readonly world: World,
  ) {}

  async begin() {
    const { contentScripts = [] } = await this.extension.storage.kept.read();
    for (const script of contentScripts as RegisteredScript[])
      this.registered.set(script.id, script);
    await this.apply();
  }

  /** Again when the user has let it into other sites, or it has registered more. */
  async apply() {
    const { content_scripts = [] } = this.extension.source.manifest;
    this.rules = [...content_scripts, ...this.registered.values()].map((script) => {
      const { matches = [], exclude_matches = [], include_globs, exclude_globs = [] } = script;
      const globs = include_globs ? `(?=${anyOf(include_globs.map(matchGlob))})` : "";
      return {
        script,
        wanted: new RegExp(`${globs}${matchPatterns(matches).source}`, "s"),
        unwanted: anyOf([matchPatterns(exclude_matches), ...exclude_globs.map(matchGlob)]),
      };
    });
    this.world.setStartScript(await this.startScript());
  }

  /** They last over a restart. */
  async save() {
    const { kept } = this.extension.storage;
    (await kept.read()).contentScripts = [...this.registered.values()];
    await kept.save();
    await this.apply();
  }

  async run(document: PageDocument, stage: "begun" | "parsed", tabId?: number) {
    const { sites } = this.extension;
    const url = withoutFragment(document.url);
    const due = this.rules.filter(({ script, wanted, unwanted }) => {
      const isHere = script.all_frames || document.parentFrameId === null;
      const isDue = stage === "begun" ? script.css?.length : script.run_at !== "document_start";
      return isHere && isDue && wanted.test(url) && !unwanted.test(url);
    });
    if (due.length === 0 || !sites.isOpen(url, tabId)) return;
    const place = await this.world.enter(document);
    for (const { script } of due) {
      await this.runFiles(place, stage === "begun" ? { css: script.css } : { js: script.js });
    }
  }

  /** What must come before a site's own scripts waits in each document, and looks there whether it is meant. */
  private async startScript(): Promise<string | null> {
    const { mode, sites } = this.extension.sites.access;
    const early = this.rules.filter(({ script }) => script.run_at === "document_start");
    if (mode === "on-click" || early.length === 0) return null;
    const scripts = await Promise.all(
      early.map(async ({ script, wanted, unwanted }) => {
        const code = await Promise.all((script.js ?? []).map((file) => this.read(file)));
        const isHere = script.all_frames ? "" : "top === self && ";
        return `if (${isHere}${wanted}.test(url) && !${unwanted}.test(url)) (function () {
          ${code.join("\n;")}
        }).call(globalThis);`;
      }),
    );
    const isOpen =
      mode === "all-sites" ? "true" : `${JSON.stringify(sites)}.includes(location.origin)`;
    return `if (${isOpen}) { const url = location.href.split("#", 1)[0]; ${scripts.join("\n")} }`;
  }

  async runFiles(place: WorldPlace, { css = [], js = [] }: Pick<ContentScript, "css" | "js">) {
    for (const file of css) await addStyle(place, await this.read(file));
    for (const file of js) {
      // What the script ends with is nobody's answer.
      const end = `\n;undefined\n//# sourceURL=${new URL(file, this.extension.baseUrl)}`;
      await place.run((await this.read(file)) + end);
    }
  }

  read(file: string): Promise<string> {
    return readFile(join(this.extension.source.folder, file), "utf8");
  }
}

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
