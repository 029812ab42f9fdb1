import type {} from "#shared/types/shell-bridge.ts";

// Runs at the top of the body: on native window glass the page's own background must never show.
if (window.tovane?.windowAppearance?.nativeGlassEnabled) {
  document.documentElement.dataset.nativeGlass = "1";
  document.body.dataset.nativeGlass = "1";
}
