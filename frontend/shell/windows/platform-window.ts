import { join } from "node:path";
import type { Rect, Window, WindowOptions } from "#platform/desktop/contract.ts";
import type { Disposer } from "#shared/runtime/ground/stores/disposers.ts";
import type { Shell } from "../shell.ts";
import { getWindowAppearance } from "./window-appearance.ts";

/** Leaves the head of the window behind in sight. */
const cascadeStep = 32;

/** A window without a title bar, hidden until its page has something to show. */
export function createPlatformWindow(shell: Shell, bounds: Partial<Rect> = {}): Window {
  const { host, environment } = shell;
  const { x, y } = bounds;
  const size = { width: bounds.width || 1200, height: bounds.height || 800 };
  const isMac = environment.platform === "darwin";
  const appearance = getWindowAppearance(environment.platform);
  const glass: Partial<WindowOptions> = {
    visualEffectState: "followWindow",
    transparent: appearance.macTransparent,
    vibrancy: appearance.macVibrancy,
  };
  const window = host.windows.create({
    ...size,
    ...(x !== undefined && y !== undefined ? { x, y } : placeAfterNewest(shell, size)),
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

/** Without a place of its own a window would cover the last one exactly, and seem not to have opened. */
function placeAfterNewest(
  { host, registry }: Shell,
  { width, height }: Pick<Rect, "width" | "height">,
) {
  const newest = registry.getAll().at(-1)?.window.getBounds();
  if (!newest) return null;
  const area = host.screen.displayMatching(newest).workArea;
  const stepOn = (from: number, first: number, room: number) =>
    from + cascadeStep <= first + room ? Math.max(first, from + cascadeStep) : first;
  return {
    x: stepOn(newest.x, area.x, area.width - width),
    y: stepOn(newest.y, area.y, area.height - height),
  };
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
