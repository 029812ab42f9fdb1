import { safeLocalStorage } from "#shared/runtime/ground/storage/page-storage.ts";
import { isThemeMode, themeChannel, themeStorageKey } from "#shared/theme/theme-mode.ts";
import type {} from "#shared/types/shell-bridge.ts";

// The first script of every page: it runs before the body is parsed, so that the first frame has
// the right theme, and keeps a page without a runtime in step with the others.

const root = document.documentElement;
const lightScheme = matchMedia("(prefers-color-scheme: light)");

const environmentTag = document.querySelector<HTMLMetaElement>('meta[name="tovane-env"]');
if (!environmentTag) throw new Error("Missing tovane-env meta tag");
if (!environmentTag.content) throw new Error("Missing Tovane environment");
const storageKey = themeStorageKey(environmentTag.content);

function applyStoredTheme() {
  const stored = safeLocalStorage.get(storageKey);
  const mode = isThemeMode(stored) ? stored : "dark";
  root.dataset.theme = mode === "system" ? (lightScheme.matches ? "light" : "dark") : mode;
}

applyStoredTheme();
if (window.tovane) root.dataset.shell = "desktop";

lightScheme.addEventListener("change", () => {
  if (safeLocalStorage.get(storageKey) === "system") applyStoredTheme();
});
window.addEventListener("storage", ({ key }) => {
  if (key === storageKey) applyStoredTheme();
});
if ("BroadcastChannel" in window) {
  new BroadcastChannel(themeChannel).onmessage = ({ data }) => {
    if (data?.theme === "light" || data?.theme === "dark") root.dataset.theme = data.theme;
  };
}
