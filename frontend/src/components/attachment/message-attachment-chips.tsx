/*
 * Lists the files of a message as cards that open on a click, with a download button on those that
 * have a path. URLs are asked for up front only for pictures, which the cards show; for a download
 * the URL is resolved at the click. The open space and the file services come from the shared
 * `runtime`, the opening itself from the caller.
 */
import { t } from "@lingui/core/macro";
import { DownloadSimpleIcon } from "@phosphor-icons/react/DownloadSimple";
import { observer } from "mobx-react-lite";
import { isSvgFile } from "#shared/runtime/files/file-kinds.ts";
import type { ChatFileRef } from "#shared/types/chat.ts";
import { runtime } from "../../runtime.ts";
import { Tooltip } from "../tooltip/tooltip.tsx";
import { AttachmentCard } from "./attachment-card.tsx";
import { Chip, ChipRow, CornerButton } from "./attachment-chip.tsx";
import { useAttachmentUrls } from "./use-attachment-urls.ts";

interface MessageAttachmentChipsProps {
  files: readonly ChatFileRef[];
  onFileClick(file: ChatFileRef): void;
}

/** The attachments of a message that was sent. One without a path is not uploaded yet. */
export const MessageAttachmentChips = observer(function MessageAttachmentChips({
  files,
  onFileClick,
}: MessageAttachmentChipsProps) {
  // Other files may be large, and are fetched only when they are asked for.
  const urls = useAttachmentUrls(files.filter(isStoredPicture).map(({ path }) => path));
  // This must stay below `useAttachmentUrls`: React needs the same hooks on every render, also
  // when the list turns empty.
  if (files.length === 0) return null;
  return (
    <ChipRow aria-label={t`Attachments`}>
      {files.map((file, place) => (
        <Chip
          key={file.path || place}
          onClick={(event) => {
            // Keeps the click from handlers further out, around the list.
            event.stopPropagation();
            onFileClick(file);
          }}
        >
          <AttachmentCard
            fileType={file.fileType}
            fileName={nameOf(file)}
            imageSrc={urls.get(file.path)}
            onOpen={() => onFileClick(file)}
          />
          {file.path && (
            <Tooltip content={t`Download`}>
              <CornerButton aria-label={t`Download`} onClick={() => void downloadAttachment(file)}>
                <DownloadSimpleIcon weight="bold" size={10} />
              </CornerButton>
            </Tooltip>
          )}
        </Chip>
      ))}
    </ChipRow>
  );
});

/**
 * The path is the key by which URLs are fetched and looked up, so a file with an empty one is left
 * out, even if it is an image.
 */
function isStoredPicture(file: ChatFileRef): boolean {
  const { path, fileType, mimeType = "" } = file;
  return path !== "" && (fileType === "image" || isSvgFile(mimeType, nameOf(file)));
}

/**
 * Falls back to the last part of the path: `a/b/plan.pdf` gives `plan.pdf`. Without a slash
 * `lastIndexOf` gives -1, so the slice starts at 0 and keeps the whole path.
 */
function nameOf({ fileName, path }: ChatFileRef): string {
  return fileName ?? path.slice(path.lastIndexOf("/") + 1);
}

async function downloadAttachment(file: ChatFileRef) {
  const { files, space, toast } = runtime;
  const name = nameOf(file);
  // With no open space nothing is asked for, and the missing id itself leads to the error toast
  // below, just as a missing URL does.
  const url = space.currentSpaceId && (await files.resolveFileUrl(space.currentSpaceId, file.path));
  if (url) runtime.downloadFile(name, url);
  else toast.error(t`Couldn't download ${name}`);
}
