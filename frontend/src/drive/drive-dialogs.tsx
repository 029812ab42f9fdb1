import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import type { DriveItem } from "#shared/runtime/drive/drive-items.ts";
import { splitFsPath } from "#shared/runtime/drive/node-keys.ts";
import type { DriveTree } from "#shared/runtime/drive/tree/drive-tree.ts";
import { PanelContentKey } from "#shared/types/overlay.ts";
import { OverlayModal } from "../components/overlay/overlay-modal.tsx";

/** What rows of the drive open, whichever tab of the sidebar they are drawn in. */
export const DriveDialogs = observer(function DriveDialogs({ tree }: { tree: DriveTree }) {
  const close = () => tree.showInfo(null);
  if (!tree.infoItem) return null;
  return (
    <OverlayModal
      open
      contentKey={PanelContentKey.DriveItemInfo}
      contentProps={infoOf(tree.infoItem)}
      maxWidth={360}
      dimBackground={false}
      onAction={close}
      onOpenChange={close}
    />
  );
});

function infoOf({ name, path, type, size, createdAt, updatedAt }: DriveItem) {
  return {
    name: name || splitFsPath(path).entryName || t`Untitled`,
    type,
    path,
    size: size ?? null,
    createdAt: isoOf(createdAt),
    modifiedAt: isoOf(updatedAt),
  };
}

function isoOf(time: number | null | undefined): string | null {
  return time ? new Date(time).toISOString() : null;
}
