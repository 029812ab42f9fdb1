import type { ContentScript, ScriptSource } from "./manifest.ts";

/** As `chrome.scripting` and `chrome.userScripts` name what a manifest writes in another way. */
export interface RegisteredScript {
  id: string;
  matches?: string[];
  excludeMatches?: string[];
  includeGlobs?: string[];
  excludeGlobs?: string[];
  js?: ContentScript["js"];
  css?: string[];
  runAt?: ContentScript["run_at"];
  allFrames?: boolean;
  matchOriginAsFallback?: boolean;
  world?: "ISOLATED" | "MAIN" | "USER_SCRIPT";
  /** Which of the worlds that an extension has for its user's scripts. */
  worldId?: string;
  persistAcrossSessions?: boolean;
}

export function asContentScript(script: RegisteredScript): ContentScript {
  return {
    matches: script.matches,
    exclude_matches: script.excludeMatches,
    include_globs: script.includeGlobs,
    exclude_globs: script.excludeGlobs,
    js: script.js?.map((one) => (typeof one === "string" ? one : { ...one, name: script.id })),
    css: script.css,
    run_at: script.runAt,
    all_frames: script.allFrames,
    match_origin_as_fallback: script.matchOriginAsFallback,
    world: script.world === "MAIN" ? "MAIN" : "ISOLATED",
    needsHost: true,
  };
}

const patternLists = ["matches", "excludeMatches", "includeGlobs", "excludeGlobs"] as const;

/** With any other, none of the extension's scripts could be applied. */
function hasPatterns(script: RegisteredScript): boolean {
  const areTexts = (value: unknown) =>
    Array.isArray(value) && value.every((one) => typeof one === "string");
  return patternLists.every((name) => script[name] === undefined || areTexts(script[name]));
}

/** What an extension has registered by one of its two namespaces for that. */
export class RegisteredScripts {
  private readonly byId = new Map<string, RegisteredScript>();
  private last: Promise<unknown> = Promise.resolve();
  private saving: Promise<void> | null = null;
  private hasEnded = false;

  constructor(
    /** Rejects for a file that the extension doesn't have. */
    private readonly read: (script: ScriptSource) => Promise<unknown>,
    private readonly save: () => Promise<void>,
  ) {}

  get all(): RegisteredScript[] {
    return [...this.byId.values()];
  }

  restore(stored: RegisteredScript[]) {
    for (const script of stored.filter(hasPatterns)) this.byId.set(script.id, script);
  }

  /** Changes that still wait come to nothing. */
  end() {
    this.hasEnded = true;
  }

  /** Null for a method that is not about them. */
  async call(method: string, input: unknown): Promise<{ value?: RegisteredScript[] } | null> {
    const { ids } = (input ?? {}) as { ids?: string[] };
    if (method.startsWith("get")) {
      return { value: this.all.filter(({ id }) => !ids || ids.includes(id)) };
    }
    if (method.startsWith("unregister")) {
      await this.change(async () => {
        for (const id of ids ?? [...this.byId.keys()]) this.byId.delete(id);
      });
      return {};
    }
    const isNew = method.startsWith("register");
    if (!isNew && !method.startsWith("update")) return null;
    await this.change(() => this.add(input as RegisteredScript[], isNew));
    return {};
  }

  private async add(given: RegisteredScript[], isNew: boolean) {
    const strange = given.find((script) => !hasPatterns(script));
    if (strange) throw new Error(`Script '${strange.id}' has patterns that are no list of texts`);
    for (const { js = [], css = [] } of given) {
      for (const file of [...js, ...css]) await this.read(file);
    }
    const wrong = given.find(({ id }) => this.byId.has(id) === isNew);
    if (wrong) {
      throw new Error(`Script ID '${wrong.id}' is ${isNew ? "a duplicate" : "unknown"}`);
    }
    for (const script of given) {
      this.byId.set(script.id, { ...this.byId.get(script.id), ...script });
    }
  }

  /** One after the other. Those that wait together are saved once, and pages get only what comes of them. */
  private async change(change: () => Promise<void>) {
    await this.take(change);
    this.saving ??= this.take(() => {
      this.saving = null;
      return this.save();
    });
    await this.saving;
  }

  private take(task: () => Promise<void>): Promise<void> {
    const result = this.last.then(() => {
      if (this.hasEnded) throw new Error("The extension has ended.");
      return task();
    });
    this.last = result.catch(() => {});
    return result;
  }
}
