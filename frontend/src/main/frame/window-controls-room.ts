import type { AppRuntime } from "#shared/runtime/app-runtime.ts";
import { windowControlsReserve } from "../../components/tokens/sizes.ts";

/** What the window's own buttons take of the top corners. */
export function windowControlsRoom({
  controlsLayout,
  controlsOnRight,
  hasWindowControls,
  isFullScreen,
}: AppRuntime["frame"]) {
  const room = hasWindowControls && !isFullScreen ? windowControlsReserve(controlsLayout) : 0;
  return controlsOnRight ? { left: 0, right: room } : { left: room, right: 0 };
}
