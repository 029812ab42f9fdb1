import { type EffectiveTheme, frameColors, themeChannel } from "../../../theme/theme-mode.ts";
import type {} from "../../../types/shell-bridge.ts";
import type { Disposer } from "../stores/disposers.ts";

const lightSchemeQuery = "(prefers-color-scheme: light)";

export function readSystemColorScheme(): EffectiveTheme {
  return matchMedia(lightSchemeQuery).matches ? "light" : "dark";
}

export function watchSystemColorScheme(listener: (scheme: EffectiveTheme) => void): Disposer {
  const query = matchMedia(lightSchemeQuery);
  const report = () => listener(query.matches ? "light" : "dark");
  query.addEventListener("change", report);
  return () => query.removeEventListener("change", report);
}

/** Shows a theme in this page, in the frame of its window and in all other pages. */
export function applyTheme(theme: EffectiveTheme) {
  document.documentElement.dataset.theme = theme;
  pushFrameUnderlay(theme);
  try {
    const channel = new BroadcastChannel(themeChannel);
    channel.postMessage({ theme });
    channel.close();
  } catch {
    // Pages that hear nothing still see the stored mode change.
  }
}

/** The shell paints the frame in this colour wherever no page covers it. */
function pushFrameUnderlay(theme: EffectiveTheme) {
  window.tovane?.shell?.setAppFrameUnderlay?.(frameColors[theme]);
}

export function documentThemeMode(): EffectiveTheme {
  return globalThis.document?.documentElement.dataset.theme === "light" ? "light" : "dark";
}

export function observeDocumentTheme(callback: () => void): Disposer {
  if (!globalThis.document) return () => {};
  const observer = new MutationObserver(callback);
  observer.observe(document.documentElement, { attributeFilter: ["data-theme"] });
  return () => observer.disconnect();
}
