/*
 * Lets the user pick a folder of the drive for a finished or running download, and saves the file
 * there. The drive's tree is opened on mount, and nothing is drawn until it has loaded or failed
 * to open. The picker's actions then expand rows, create folders, cancel or save. Saving is
 * asynchronous and may outlast the dialog, so its outcome is reported according to whether the
 * dialog is still there.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { useEffect, useRef, useState } from "react";
import type { BrowserDownload } from "#shared/runtime/browser/downloads/browser-download.ts";
import { joinFsPath } from "#shared/runtime/files/drive/node-keys.ts";
import { createFolderIn, fsPlaceOf, savePlaces } from "#shared/runtime/files/drive/save-places.ts";
import { PanelContentKey } from "#shared/types/overlay.ts";
import { spaceRootId } from "#shared/types/save-place.ts";
import { OverlayModal } from "../../../components/overlay/overlay-modal.tsx";
import type { SpacePathPickerAction } from "../../../overlay/browser/space-path-picker.tsx";
import { runtime } from "../../../runtime.ts";

interface SaveToSpaceProps {
  download: BrowserDownload;
  onClose(): void;
}

/** Has the user choose a place in the drive, and puts the file there. */
export const SaveToSpace = observer(function SaveToSpace({ download, onClose }: SaveToSpaceProps) {
  const { drive, space, toast } = runtime;
  const { tree } = drive;
  // Set when the tree cannot be opened. The picker then appears all the same, with an empty list
  // of locations if there is no tree.
  const [isTreeMissing, setTreeMissing] = useState(false);
  const [newFolderId, setNewFolderId] = useState<string>();
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);
  // A ref and not state, because a save still under way has to read the present value and not that
  // of its own render.
  const isShown = useRef(true);
  useEffect(() => {
    isShown.current = true;
    drive.openTree().catch(() => setTreeMissing(true));
    return () => {
      isShown.current = false;
    };
  }, []);
  // The files of the space can be chosen without it.
  if ((!tree || tree.isLoading) && !isTreeMissing) return null;

  const save = async (locationId: string) => {
    setBusy(true);
    setError(null);
    // The root has no place of its own here: it gives a null container and an empty parent path.
    const place = tree && locationId !== spaceRootId ? fsPlaceOf(tree, locationId) : null;
    const { containerId = null, path: parentPath = "" } = place ?? {};
    // A new folder may still be on its way there.
    const path = joinFsPath(parentPath, download.filename);
    // Waits for pending changes at the path of the file, so that the save does not run ahead of
    // the folder it goes into.
    if (containerId) await tree?.changes.whenSettled({ containerId, path });
    const destination = { containerId, parentPath };
    const failure = await runtime.browser.downloads?.saveToDrive(download.id, destination);
    // Once the dialog is gone, a failure can only be told in a toast, and a success is passed over
    // in silence.
    if (!isShown.current) return failure && toast.error(failure);
    // An empty result means success and closes the dialog. Otherwise the text of the failure is
    // shown in it, and it is no longer busy, so the user can try again.
    if (!failure) return onClose();
    setBusy(false);
    setError(failure);
  };
  const createFolder = async (parentId: string) => {
    // Without a tree or a new id, the selection stays as it was.
    const id = tree && (await createFolderIn(runtime, tree, parentId));
    if (id) setNewFolderId(id);
  };
  const act = (action: SpacePathPickerAction) => {
    if (action.type === "cancel") onClose();
    else if (action.type === "confirm") void save(action.locationId);
    else if (action.type === "toggleLocation") tree?.toggleExpanded(action.locationId);
    else if (action.type === "newFolder") void createFolder(action.parentId);
  };

  const { filename } = download;
  // A folder that was just created is the selected location. Until then it is the container of the
  // root, if the tree has one.
  return (
    <OverlayModal
      open
      maxWidth={620}
      // A row that opens leaves the others where they are.
      pinTop
      surface="glass"
      contentKey={PanelContentKey.SpacePathPicker}
      contentProps={{
        title: t`Choose destination`,
        message: t`Choose where to save ${filename}.`,
        confirmLabel: t`Save`,
        currentSpaceName: space.currentSpace?.name || t`Current space`,
        selectedLocationId: newFolderId ?? (tree && fsPlaceOf(tree, spaceRootId)?.containerId),
        locations: tree ? savePlaces(tree.allRows) : [],
        busy: isBusy,
        error,
      }}
      onAction={(action) => act(action as SpacePathPickerAction)}
      onOpenChange={onClose}
    />
  );
});
