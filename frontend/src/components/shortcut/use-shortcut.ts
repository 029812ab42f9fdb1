import { type DependencyList, useEffect } from "react";
import { i18n } from "#shared/locale/i18n.ts";
import type { ShortcutHandler } from "#shared/runtime/ground/shortcuts/shortcut-scopes.ts";
import type { ShortcutOptions } from "#shared/runtime/ground/shortcuts/shortcut-store.ts";
import { runtime } from "../../runtime.ts";

// Each registration lives as long as its component, and holds the handlers of the redraw in which a
// dependency last changed: a handler that reads changing state reads it from a store, or names it
// among its dependencies. The language is always one, for the names.

type ShortcutMap = Record<string, ShortcutHandler | { handler: ShortcutHandler; name: string }>;

export function useShortcut(
  key: string,
  handler: ShortcutHandler,
  options?: ShortcutOptions,
  dependencies: DependencyList = [],
) {
  // biome-ignore lint/correctness/useExhaustiveDependencies: the caller names what counts
  useEffect(
    () => runtime.shortcut.register(key, handler, options),
    [key, i18n.locale, ...dependencies],
  );
}

export function useShortcuts(
  shortcuts: ShortcutMap,
  options?: ShortcutOptions,
  dependencies: DependencyList = [],
) {
  // biome-ignore lint/correctness/useExhaustiveDependencies: the caller names what counts
  useEffect(() => {
    const unregister = Object.entries(shortcuts).map(([key, entry]) =>
      typeof entry === "function"
        ? runtime.shortcut.register(key, entry, options)
        : runtime.shortcut.register(key, entry.handler, { ...options, name: entry.name }),
    );
    return () => {
      for (const remove of unregister) remove();
    };
  }, [i18n.locale, ...dependencies]);
}

/** Shortcuts with this scope act while the component is shown. */
export function useShortcutScope(scope: string | null) {
  useEffect(() => {
    runtime.shortcut.setActiveScope(scope);
    return () => runtime.shortcut.setActiveScope(null);
  }, [scope]);
}

/** Takes the keys from the page while there is an id, as an open dialog does. */
export function useShortcutLayer(
  id: string | null,
  shortcuts: Record<string, ShortcutHandler>,
  dependencies: DependencyList = [],
) {
  // biome-ignore lint/correctness/useExhaustiveDependencies: the caller names what counts
  useEffect(() => {
    if (!id) return;
    // Shown until React removes it with its component.
    return runtime.shortcut.pushLayer(id, shortcuts, () => true);
  }, [id, ...dependencies]);
}
