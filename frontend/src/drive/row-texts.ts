import { t } from "@lingui/core/macro";
import { containerSourceKind } from "#shared/runtime/files/drive/drive-items.ts";
import type { DriveTreeNode } from "#shared/runtime/files/drive/tree/drive-row.ts";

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

const unreachableTexts = {
  storage: () => t`Couldn't reach storage`,
  server: () => t`Couldn't reach server`,
  computer: () => t`Couldn't reach computer`,
};

export function rowTooltip(node: DriveTreeNode): string {
  const { item, name, type } = node;
  const state = filesStateText(node);
  if (state) return state;
  return (type === "mount" && (item.repoUrl || item.mountPath)) || name;
}
