import { plural, t } from "@lingui/core/macro";
import { trashLastsDays } from "../../../../types/file-changes.ts";
import type { AppRuntime } from "../../../app-runtime.ts";

/**
 * What the deletion of so many files means in a folder that is connected from a computer: people take what the drive shows
 * for a copy. Undefined for all other containers.
 */
export function connectedFolderText(
  { computerSettings, drive }: AppRuntime,
  containerId: string,
  count: number,
): string | undefined {
  const folder = drive.data.activeRawRows.find(({ id }) => id === containerId);
  if (folder?.type !== "mount" || !folder.mount_path) return undefined;
  const label = computerSettings.computerLabelMap.get(String(folder.computer_id));
  const computer = label ?? t`the computer`;
  const days = trashLastsDays;
  return plural(count, {
    one: `It is deleted from the folder on ${computer} too. The trash keeps it for ${days} days.`,
    other: `They are deleted from the folder on ${computer} too. The trash keeps them for ${days} days.`,
  });
}
