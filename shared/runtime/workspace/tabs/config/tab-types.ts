/*
 * Holds the fixed texts of each tab type and makes ids for tabs. The type list and the registry
 * both derive from one table, which the compiler requires to have an entry for each type. Ids come
 * in two kinds: fresh ones, kept apart by a counter that the whole module shares, and fixed ones
 * that stay the same for a given type and pane.
 */
import { ownValue } from "../../../../json.ts";
import type { SingletonTabType, TabType } from "../../../../types/tab-config.ts";

const texts: Record<TabType, [title: string, description: string]> = {
  thread: ["Thread", "Conversation with the AI."],
  new: ["New tab", "Start a new chat or browser session."],
  browser: ["Browser", "Tovane browser page tied to a browser tab ID."],
  file: ["File", "Drive or generated file preview/editor."],
  app: ["App", "Edit, test, and open an app."],
  terminal: ["Terminal", "Shell session on a computer."],
  vault: ["Vault", "Secrets vault."],
  skills: ["Skills", "Skill library."],
  agent: ["Agent", "Edit an agent: its profile, instructions, model, and what it can use."],
  "app-logs": ["App logs", "Process, deploy, or runtime logs for an app."],
  desktop: ["Desktop", "Remote desktop session."],
  "browser-history": ["Browser history", "Tovane browser history."],
  "browser-downloads": ["Browser downloads", "Tovane browser downloads."],
  "browser-adblock": ["Browser ad blocker", "Tovane browser ad-blocking status and controls."],
};

export const tabTypes = Object.keys(texts) as TabType[];

/** Its texts are for the agent, and so are not translated. */
export const tabTypeRegistry = Object.fromEntries(
  tabTypes.map((type) => [type, { type, title: texts[type][0], description: texts[type][1] }]),
) as Record<TabType, { type: TabType; title: string; description: string }>;

const singletonIds: Record<SingletonTabType, string> = {
  vault: "vault-tab",
  skills: "skills-tab",
  "browser-history": "history-tab",
  "browser-downloads": "browser-downloads-tab",
  "browser-adblock": "browser-adblock-tab",
};

let tabCounter = 0;

export function newTabId(): string {
  // The counter keeps apart ids made within the same millisecond. It is written in base 36, so the
  // 36th ends in "10".
  return `tab-${Date.now()}-${(++tabCounter).toString(36)}`;
}

/** Null for a type of which a pane may hold many. */
export function singletonTabId(type: TabType, paneId = "work"): string | null {
  // "vault" in the default pane gives "vault-tab:work"; "file" has no entry and gives null.
  const base = ownValue(singletonIds, type);
  return base ? `${base}:${paneId}` : null;
}
