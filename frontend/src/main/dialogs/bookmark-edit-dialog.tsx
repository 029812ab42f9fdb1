/*
 * Draws one dialog for two tasks, editing a bookmark or folder and naming a new folder, from the
 * pending state of the bookmarks store. A pending parent folder decides for creation, even if an
 * edit is pending too, and that one choice picks the content, the busy flag and the methods that
 * save and cancel.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { failureText } from "#shared/runtime/ground/api/failure-text.ts";
import { type PanelAction, PanelContentKey } from "#shared/types/overlay.ts";
import { OverlayModal } from "../../components/overlay/overlay-modal.tsx";
import { runtime } from "../../runtime.ts";

/** Asks what a bookmark or a new folder shall be called. */
export const BookmarkEditDialog = observer(function BookmarkEditDialog() {
  const { bookmarks, toast } = runtime;
  const edited = bookmarks.pendingEdit;
  const isNew = bookmarks.pendingCreateFolderParent !== null;
  const cancel = () => (isNew ? bookmarks.cancelCreateFolder() : bookmarks.cancelEdit());
  const save = async ({ title, url }: PanelAction) => {
    // A missing url has to become null here, as String would turn it into the word "undefined".
    const typed = { title: String(title), url: url === undefined ? null : String(url) };
    try {
      await (isNew ? bookmarks.confirmCreateFolder(typed) : bookmarks.confirmEdit(typed));
    } catch (error) {
      toast.error(failureText(error, t`Failed to update bookmark`));
    }
  };
  const content = isNew
    ? {
        mode: "create",
        title: "",
        url: null,
        isFolder: true,
        busy: bookmarks.pendingCreateFolderBusy,
      }
    : {
        mode: "edit",
        title: edited?.title ?? "",
        url: edited?.url ?? null,
        isFolder: edited?.isFolder ?? false,
        busy: bookmarks.pendingEditBusy,
      };
  // Saving does not close the dialog from here: it stays open as long as the store has something
  // pending.
  return (
    <OverlayModal
      open={isNew || edited !== null}
      contentKey={PanelContentKey.BookmarkEdit}
      contentProps={content}
      maxWidth={460}
      locked={content.busy}
      onAction={(action) => void (action.type === "save" ? save(action) : cancel())}
      onOpenChange={cancel}
    />
  );
});
