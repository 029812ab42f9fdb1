/*
 * Runs code and styles of an extension in the frames of a tab, as `chrome.scripting` and the
 * execute call of `chrome.userScripts` ask for it. Each request becomes a list of named scripts or
 * a style text, read through the extension's own script store. The target is then resolved to open
 * documents, which is also where access is checked, so nothing runs before the check has passed.
 * Calls about registered content scripts are handed to the extension's registry instead.
 */
import type { PageDocument, World } from "../../desktop/contract.ts";
import type { RuntimeTabs } from "../contract.ts";
import { addStyle, nameOf, removeStyle } from "./content-scripts.ts";
import { documentIdOf, frameNumberOf } from "./frame-numbers.ts";
import type { ScriptSource } from "./manifest.ts";
import type { OpenDocuments } from "./open-documents.ts";
import type { RunningExtension } from "./running-extension.ts";
import type { NamedScript } from "./start-script.ts";

/**
 * The files are read side by side, yet the result keeps their order, on which later files may
 * depend.
 */
const readAll = ({ scripts }: RunningExtension, files: ScriptSource[]): Promise<NamedScript[]> =>
  Promise.all(files.map(async (file) => ({ name: nameOf(file), code: await scripts.read(file) })));

interface Target {
  tabId: number;
  frameIds?: number[];
  documentIds?: string[];
  allFrames?: boolean;
}

interface Injection {
  target: Target;
  /** Its source text. */
  func?: string;
  args?: unknown[];
  files?: string[];
  css?: string;
  world?: "ISOLATED" | "MAIN";
}

export interface UserInjection {
  target: Target;
  js: ScriptSource[];
  world?: "USER_SCRIPT" | "MAIN";
  worldId?: string;
}

/** `chrome.scripting`. */
export class Scripting {
  constructor(
    private readonly tabs: RuntimeTabs,
    private readonly documents: OpenDocuments,
  ) {}

  /**
   * The two style methods share one path and differ only in the flag. A method that neither the
   * switch nor the registry answers rejects with an error.
   */
  async call(extension: RunningExtension, method: string, [input]: unknown[]): Promise<unknown> {
    switch (method) {
      case "executeScript":
        return this.execute(extension, input as Injection);
      case "insertCSS":
      case "removeCSS":
        return this.changeStyle(extension, input as Injection, method === "insertCSS");
    }
    const answer =
      method.endsWith("ContentScripts") && (await extension.registered.call(method, input));
    // The registry wraps its result in an object, so a call that yields undefined still counts as
    // answered.
    if (answer) return answer.value;
    throw new Error(`chrome.scripting.${method} is not available`);
  }

  private async execute(extension: RunningExtension, injection: Injection) {
    const { func, args = [], files = [], world, target } = injection;
    const { scripts } = extension;
    // The function arrives as source text and the arguments as JSON: "(a) => a + 1" with [2]
    // becomes "((a) => a + 1)(...[2])". What JSON can't hold is lost on the way; an undefined
    // argument arrives as null. Without a function this text goes unused and the files are read.
    const code = `(${func})(...${JSON.stringify(args)})`;
    const named = func ? [{ name: "script", code }] : await readAll(extension, files);
    return this.run(extension, target, named, world === "MAIN" ? null : scripts.world);
  }

  /** `chrome.userScripts.execute`. */
  async executeForUser(extension: RunningExtension, injection: UserInjection) {
    const { js, target, world, worldId } = injection;
    const files = await readAll(extension, js);
    const place = world === "MAIN" ? null : extension.userScripts.worldFor(worldId);
    return this.run(extension, target, files, place);
  }

  /** Without a world among the site's own scripts. The result is that of the last file. */
  private async run(
    extension: RunningExtension,
    target: Target,
    files: NamedScript[],
    world: World | null,
  ) {
    // Documents run side by side, but the files within one run in turn, so a later file finds what
    // an earlier one did.
    const runs = this.find(extension, target).map(async (document) => {
      const place = world ? await world.enter(document) : document;
      let result: unknown;
      for (const file of files) {
        // Only the last file is flagged as the one whose value counts. With no files the result
        // stays undefined and is given as null.
        result = await extension.scripts.runIn(place, file, file === files.at(-1));
      }
      return {
        frameId: frameNumberOf(document),
        documentId: documentIdOf(document),
        result: result ?? null,
      };
    });
    // A frame that has gone meanwhile keeps no other from its answer.
    const ended = await Promise.allSettled(runs);
    const done = ended.filter((run) => run.status === "fulfilled");
    // If every run failed, awaiting them again rejects with a failure of theirs. If the target
    // matched no document, it gives an empty list.
    return done.length > 0 ? done.map(({ value }) => value) : Promise.all(runs);
  }

  private async changeStyle(extension: RunningExtension, injection: Injection, isAdded: boolean) {
    const { css, files = [], target } = injection;
    const { scripts } = extension;
    // A given css wins over files, even when it is empty. Otherwise the files are joined in the
    // order listed.
    const text =
      css ?? (await Promise.all(files.map((file) => scripts.readStyle(file)))).join("\n");
    await Promise.all(
      this.find(extension, target).map(async (document) => {
        // Adding and removing both go through the extension's own world, whatever world the
        // injection names.
        const place = await scripts.world.enter(document);
        await (isAdded ? addStyle : removeStyle)(place, text);
      }),
    );
  }

  /** Throws for what the extension may not touch. Of all frames it gets those that it may. */
  private find({ sites }: RunningExtension, target: Target): PageDocument[] {
    // Frame 0 is the default only where no documents are named: { tabId: 7 } means its frame 0,
    // while documentIds alone add no frame. Given both, a document matches by either.
    const { tabId, documentIds, frameIds = documentIds ? [] : [0], allFrames } = target;
    const documents = this.documents.of(this.tabs.pageOf(tabId));
    if (documents.length === 0) throw new Error(`No tab with id: ${tabId}`);
    // The tab id is passed along because a call by the user may open a site in that one tab.
    const mayReach = (document: PageDocument) =>
      sites.mayReach(this.documents.siteUrlOf(document), tabId);
    // An unknown document id throws, whereas a frame number that matches nothing is passed over.
    const missing = documentIds?.find((id) => documents.every((one) => documentIdOf(one) !== id));
    if (missing) throw new Error(`No document with id ${missing} in tab with id: ${tabId}`);
    const named = documents.filter(
      (document) =>
        frameIds.includes(frameNumberOf(document)) || documentIds?.includes(documentIdOf(document)),
    );
    // This holds for allFrames too. As frame 0 is then still named by default, a page out of reach
    // throws, even if it has frames within reach.
    if (!named.every(mayReach)) {
      throw new Error("Cannot access contents of the page. The extension may not reach its site.");
    }
    return allFrames ? documents.filter(mayReach) : named;
  }
}
