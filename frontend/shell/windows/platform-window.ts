import { join } from "node:path";
import type { Point, Rect, Window, WindowOptions } from "#platform/desktop/contract.ts";
import type { Disposer } from "#shared/runtime/ground/stores/disposers.ts";
import type { Shell } from "../shell.ts";
import { getWindowAppearance } from "./window-appearance.ts";

/** How much of the head of a window has to be on a display. */
const reach = 100;
const headHeight = 38;

/** Leaves the head of the window behind in sight. */
const cascadeStep = 32;

/** A window without a title bar, hidden until its page has something to show. */
export function createPlatformWindow(
  shell: Shell,
  bounds: Partial<Rect> = {},
  opensAfter?: Promise<void>,
): Window {
  const { host, environment } = shell;
  const { x, y } = bounds;
  const size = { width: bounds.width || 1200, height: bounds.height || 800 };
  const hasPlace = x !== undefined && y !== undefined;
  // Pages that are scaled to twice their size leave a laptop's display with some 960 × 540.
  const { workArea } = host.screen.primaryDisplay();
  const isMac = environment.platform === "darwin";
  const appearance = getWindowAppearance(environment.platform);
  const glass: Partial<WindowOptions> = {
    visualEffectState: "followWindow",
    transparent: appearance.macTransparent,
    vibrancy: appearance.macVibrancy,
  };
  const window: Window = host.windows.create({
    ...size,
    ...(hasPlace ? onDisplay(shell, { x, y, ...size }) : placeAfterNewest(shell, size)),
    minWidth: Math.min(800, workArea.width),
    minHeight: Math.min(600, workArea.height),
    show: false,
    ...(isMac
      ? { titleBarStyle: "hidden", buttonPosition: { x: 12, y: 14 } }
      : { frame: false, autoHideMenuBar: true }),
    ...(appearance.nativeGlassEnabled && glass),
    backgroundColor: appearance.windowBackgroundColor,
    icon: host.images.fromPath(
      join(host.app.resourcesPath, "public", `${environment.iconName}.png`),
    ),
    opensAfter,
    onCloseRequest: () => void shell.quitConfirmation.closeWindow(window),
    page: { role: "shell", bridge: shell.bridgeScripts.client, spellcheck: true },
  });
  if (appearance.nativeGlassEnabled) window.setVibrancy(appearance.macVibrancy);
  // The page draws buttons of its own, but not in full screen.
  if (isMac) window.setWindowButtonVisibility(false);
  else window.setMenuBarVisibility(false);
  return window;
}

/**
 * A display may be gone since the window was there, or smaller: the system cuts a window that is too large to its size.
 * Its head has to be in reach: that moves it.
 */
function onDisplay({ host }: Shell, { x, y, width, height }: Rect): Point {
  const { workArea: area } = host.screen.displayMatching({ x, y, width, height });
  const right = area.x + area.width;
  const bottom = area.y + area.height;
  const fits = width <= area.width && height <= area.height;
  const isInReach =
    fits &&
    Math.min(x + width, right) - Math.max(x, area.x) >= reach &&
    y >= area.y - headHeight / 2 &&
    y <= bottom - headHeight;
  if (isInReach) return { x, y };
  return {
    x: Math.max(area.x, Math.min(x, right - width)),
    y: Math.max(area.y, Math.min(y, bottom - height)),
  };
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
    // The system maximizes no window that it does not show.
    if (window.isVisible() && !window.isMaximized()) window.maximize();
  };
  fill();
  window.on("show", fill);
  return screen.on("display-metrics-changed", fill);
}
