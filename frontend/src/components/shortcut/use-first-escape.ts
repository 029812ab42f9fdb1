import type { DependencyList } from "react";
import type { ShortcutHandler } from "#shared/runtime/ground/shortcuts/shortcut-scopes.ts";
import { useShortcut } from "./use-shortcut.ts";

/** Above the thread's own Escape, which would refuse what the agent is asking. */
const priority = 4000;

/** For what the user is just typing or selecting. */
export function useFirstEscape(handler: ShortcutHandler, dependencies?: DependencyList) {
  useShortcut("Escape", handler, { global: true, priority }, dependencies);
}
