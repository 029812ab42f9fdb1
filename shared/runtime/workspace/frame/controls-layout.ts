import type {} from "../../../types/shell-bridge.ts";

/** The looks in which a page can draw its window controls. */
export const CONTROLS_LAYOUTS = ["mac", "windows", "linux"] as const;

export type ControlsLayout = (typeof CONTROLS_LAYOUTS)[number];

/** The look of this system; "linux" also in a browser, which draws none. */
export function detectPlatform(): ControlsLayout {
  const platform = globalThis.window?.tovane?.platform;
  if (platform === "darwin") return "mac";
  return platform === "win32" ? "windows" : "linux";
}
