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

/** Registers, changes or removes some of them, as both namespaces do. Null for any other call. Rejects where `read` does. */
export async function changeRegistered(
  scripts: Map<string, RegisteredScript>,
  method: string,
  input: unknown,
  read: (script: ScriptSource) => Promise<unknown>,
): Promise<{ value?: RegisteredScript[] } | null> {
  const { ids } = (input ?? {}) as { ids?: string[] };
  if (method.startsWith("get")) {
    return { value: [...scripts.values()].filter(({ id }) => !ids || ids.includes(id)) };
  }
  if (method.startsWith("unregister")) {
    for (const id of ids ?? [...scripts.keys()]) scripts.delete(id);
    return {};
  }
  const isNew = method.startsWith("register");
  if (!isNew && !method.startsWith("update")) return null;
  const given = input as RegisteredScript[];
  await Promise.all(given.flatMap(({ js = [], css = [] }) => [...js, ...css]).map(read));
  const wrong = given.find(({ id }) => scripts.has(id) === isNew);
  if (wrong) {
    throw new Error(`Script ID '${wrong.id}' is ${isNew ? "a duplicate" : "unknown"}`);
  }
  for (const script of given) scripts.set(script.id, { ...scripts.get(script.id), ...script });
  return {};
}
