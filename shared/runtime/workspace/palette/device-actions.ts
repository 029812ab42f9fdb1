/*
 * Offers to turn on file tracking for this device, and asks for the status on which that offer
 * depends. `askDevice` opens the panel and requests the status; `devicePaletteActions` only reads
 * what is already recorded, and gives an empty list until there is something.
 */
import { t } from "@lingui/core/macro";
import type { AppRuntime } from "../../app-runtime.ts";
import { canEnableFileTracking } from "../../computers/list/file-tracking-status.ts";
import { keywordsOf } from "./keywords.ts";
import type { PaletteAction } from "./palette-records.ts";

/** What can be done with this device, once it has told how it stands. */
export function devicePaletteActions({ computer, computerSettings }: AppRuntime): PaletteAction[] {
  const { deviceComputerId } = computer;
  const { panel } = computerSettings;
  if (!deviceComputerId || !panel) return [];
  const { fileTrackingStatus } = panel.recordOf(deviceComputerId);
  // An unknown status counts like one that cannot be enabled: no offer.
  if (!fileTrackingStatus || !canEnableFileTracking(fileTrackingStatus)) return [];
  return [
    {
      id: "turn-on-file-tracking",
      label: t`Turn on file tracking`,
      iconName: "desktop",
      keywords: keywordsOf(t`file tracking, undo, restore, files, computer, device`),
      onSelect: () => panel.fileTracking.openPrompt(deviceComputerId),
    },
  ];
}

/** Asks it for what is not known yet. */
export async function askDevice({ computer, computerSettings }: AppRuntime): Promise<void> {
  const { deviceComputerId, localControlAvailable } = computer;
  // A device that cannot be controlled locally is not asked, and the panel is not opened for it.
  if (!deviceComputerId || !localControlAvailable) return;
  const { actions } = await computerSettings.openPanel();
  actions.fileTracking.ensureFileTrackingStatus(deviceComputerId);
}
