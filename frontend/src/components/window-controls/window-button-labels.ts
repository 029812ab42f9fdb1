import { t } from "@lingui/core/macro";
import type { WindowButtonLabels } from "./bind-window-controls.ts";

/** For the box of the buttons, as its "data-labels": they stand in the document before the page has a language. */
export function windowButtonLabels(): string {
  const labels: WindowButtonLabels = {
    close: t`Close window`,
    minimize: t`Minimize window`,
    maximize: t`Maximize window`,
    restore: t`Restore window`,
    enterFullScreen: t`Enter full screen`,
    exitFullScreen: t`Exit full screen`,
  };
  return JSON.stringify(labels);
}
