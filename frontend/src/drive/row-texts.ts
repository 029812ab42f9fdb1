/*
 * Puts the state, the label and the tooltip of a row into words. The tooltip builds on the other
 * two: a state text goes first, then the address or path of a mount, and the label when there is
 * neither.
 */
import { t } from "@lingui/core/macro";
import { containerSourceKind } from "#shared/runtime/files/drive/drive-items.ts";
import type { DriveFlatRow, DriveTreeNode } from "#shared/runtime/files/drive/tree/drive-row.ts";

/** How the files behind a row stand; null when they are there. */
export function filesStateText({ fsStatus, fsUnavailableReason, item }: DriveTreeNode) {
  if (fsStatus === "loading") return t`Loading`;
  if (fsStatus === "waking") return t`Waking computer…`;
  if (fsStatus === "cloning") return t`Cloning repository…`;
  if (fsStatus !== "unavailable") return null;
  switch (fsUnavailableReason) {
    case "offline":
      return t`Computer offline`;
    case "no-computer":
    case "unlinked":
      return t`This computer is unlinked`;
    case "not-synced":
      return t`Sync error`;
    case "unreachable":
      return unreachableTexts[containerSourceKind(item)]();
    default:
      return t`Unavailable`;
  }
}

/**
 * Functions rather than strings, so that each text is translated when it is asked for. Strings
 * would be fixed in the language active when the module loads.
 */
const unreachableTexts = {
  storage: () => t`Couldn't reach storage`,
  server: () => t`Couldn't reach server`,
  computer: () => t`Couldn't reach computer`,
};

/** The draft of an app lies below that, and would only repeat its name. */
export function rowLabel({ flags, node }: Pick<DriveFlatRow, "flags" | "node">): string {
  return flags.isDraftApp ? t({ message: "Build", context: "noun" }) : node.name;
}

export function rowTooltip(row: Pick<DriveFlatRow, "flags" | "node">): string {
  const { item, type } = row.node;
  const state = filesStateText(row.node);
  if (state) return state;
  // The || also passes over empty text: an empty repoUrl leads to mountPath, and an empty
  // mountPath to the label.
  return (type === "mount" && (item.repoUrl || item.mountPath)) || rowLabel(row);
}
