import type { RuntimeStorage } from "./runtime-storage.ts";

/** What a browser tab shows: its lists of tabs, its panes and its space. */
const ownKeyPattern = /^(tabs|chat-pane|work-pane|current_space_id|current_space_data)(:|$)/;

/** Says that a tab has nothing under a key, whatever others have there. */
const nothing = "";

/**
 * The storage of one browser tab. A reload finds what this tab showed, while a new tab begins as the last
 * one stood, which is why that is also written to the storage that all tabs share. The browser copies a
 * duplicated tab's own storage, so the two begin alike and then go their own ways.
 */
export function storageOfTab(tab: RuntimeStorage, shared: RuntimeStorage): RuntimeStorage {
  const keep = (key: string, value: string) => {
    tab.set(key, value);
    // Rather the newest state of any tab than an old one of this.
    if (tab.get(key) !== value) tab.remove(key);
  };
  return {
    get(key) {
      if (!ownKeyPattern.test(key)) return shared.get(key);
      const own = tab.get(key);
      if (own !== null) return own === nothing ? null : own;
      const value = shared.get(key);
      // From here on it is this tab's, whatever others write.
      keep(key, value ?? nothing);
      return value;
    },
    set(key, value) {
      if (ownKeyPattern.test(key)) keep(key, value);
      shared.set(key, value);
    },
    remove(key) {
      if (ownKeyPattern.test(key)) keep(key, nothing);
      shared.remove(key);
    },
    clear() {
      tab.clear();
      shared.clear();
    },
    keys() {
      const own = tab.keys().filter((key) => ownKeyPattern.test(key));
      return [...new Set([...own, ...shared.keys()])].filter(
        (key) => !own.includes(key) || tab.get(key) !== nothing,
      );
    },
  };
}
