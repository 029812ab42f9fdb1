import { join } from "node:path";
import type { Rect, Window, WindowOptions } from "#platform/desktop/contract.ts";
import type { Disposer } from "#shared/runtime/disposers.ts";
import type { Shell } from "../shell.ts";
import { getWindowAppearance } from "./window-appearance.ts";

/** A window without a title bar, hidden until its page has something to show. */
export function createPlatformWindow(shell: Shell, bounds: Partial<Rect> = {}): Window {
  const { host, environment } = shell;
  const { x, y, width, height } = bounds;
  const isMac = environment.platform === "darwin";
  const appearance = getWindowAppearance(environment.platform);
  const glass: Partial<WindowOptions> = {
    visualEffectState: "followWindow",
    transparent: appearance.macTransparent,
    vibrancy: appearance.macVibrancy,
  };
  const window = host.windows.create({
    width: width || 1200,
    height: height || 800,
    ...(x !== undefined && y !== undefined && { x, y }),
    minWidth: 800,
    minHeight: 600,
    show: false,
    ...(isMac
      ? { titleBarStyle: "hidden", buttonPosition: { x: 12, y: 14 } }
      : { frame: false, autoHideMenuBar: true }),
    ...(appearance.nativeGlassEnabled && glass),
    backgroundColor: appearance.windowBackgroundColor,
    icon: host.images.fromPath(
      join(host.app.resourcesPath, "public", `${environment.iconName}.png`),
    ),
    page: { role: "shell", bridge: shell.bridgeScript, spellcheck: true },
  });
  if (appearance.nativeGlassEnabled) window.setVibrancy(appearance.macVibrancy);
  // The page draws buttons of its own, but not in full screen.
  if (isMac) window.setWindowButtonVisibility(false);
  else window.setMenuBarVisibility(false);
  return window;
}

/** A computer's display is watched from afar, and nobody is there to size the window. */
export function bindComputerModeDisplayFill(
  { host: { screen }, environment }: Shell,
  window: Window,
): Disposer | null {
  if (!environment.isComputerMode || environment.platform !== "linux") return null;
  const fill = () => {
    window.setBounds(screen.displayMatching(window.getBounds()).workArea);
    if (!window.isMaximized()) window.maximize();
  };
  fill();
  return screen.on("display-metrics-changed", fill);
}
