/*
 * Gathers the dialogs and the drag preview that the rows of the drive rely on, so they are mounted
 * once and not per row. Each part is an observer of its own and draws nothing until the state it
 * watches is set, so a change to one leaves the others alone. The part for item info also turns a
 * drive item into the plain values its dialog shows.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import type { DriveItem } from "#shared/runtime/files/drive/drive-items.ts";
import { splitFsPath } from "#shared/runtime/files/drive/node-keys.ts";
import type { DriveTree } from "#shared/runtime/files/drive/tree/drive-tree.ts";
import { PanelContentKey } from "#shared/types/overlay.ts";
import { onDemand } from "../components/on-demand.tsx";
import { OverlayModal } from "../components/overlay/overlay-modal.tsx";
import { runtime } from "../runtime.ts";
import { DragPreview } from "./dragging/drag-preview.tsx";
import { DropQuestionHost } from "./dragging/drop-question-host.tsx";
import { useDragLeave } from "./dragging/use-drag-leave.ts";
import { ConnectRepoHost } from "./git/connect-repo-host.tsx";

/**
 * The import stands inside the function, so the git dialogs are fetched only when it is called.
 */
const GitDialogs = onDemand(
  async () => (await import("./git/git-dialogs.tsx")).GitDialogs,
  () => true,
);

/** What rows of the drive open and drag along, whichever tab of the sidebar they are drawn in. */
export function DriveDialogs({ tree }: { tree: DriveTree }) {
  useDragLeave(tree.dragging);
  return (
    <>
      <ItemInfo tree={tree} />
      <ConnectRepo />
      <DropQuestionHost question={tree.dropQuestion} />
      <Repositories />
      <DragPreview dragging={tree.dragging} />
    </>
  );
}

const Repositories = observer(function Repositories() {
  const { git } = runtime.drive;
  return git && <GitDialogs git={git} />;
});

const ConnectRepo = observer(function ConnectRepo() {
  const { connectRepo } = runtime.drive;
  return connectRepo?.isOpen ? <ConnectRepoHost form={connectRepo} /> : null;
});

const ItemInfo = observer(function ItemInfo({ tree }: { tree: DriveTree }) {
  // The modal is drawn with open fixed, so it goes away only when infoItem is cleared; any action
  // in it leads here.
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

/**
 * An empty name counts as missing and gives way to the one from the path, then to "Untitled". A
 * size of 0 is kept, as only null and undefined become null.
 */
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

/**
 * Zero is treated like a missing time and gives null, not the start of the epoch.
 */
function isoOf(time: number | null | undefined): string | null {
  return time ? new Date(time).toISOString() : null;
}
