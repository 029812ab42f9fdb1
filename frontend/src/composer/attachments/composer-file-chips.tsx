/*
 * Draws the pending attachments as a row of chips, each with a card, an error mark if it failed
 * and a button to remove it. The row works out every picture's source: local URLs are used
 * directly, stored paths are looked up through useAttachmentUrls. Chips are memoized and reach the
 * callbacks through a shared ref, so an upload's progress redraws as little as possible.
 */
import { t } from "@lingui/core/macro";
import { XIcon } from "@phosphor-icons/react/X";
import { memo, type RefObject, useLayoutEffect, useRef } from "react";
import styled from "styled-components";
import type { ComposerAttachment } from "#shared/runtime/conversation/composer/composer-input.ts";
import { isLocalUrl } from "#shared/runtime/files/file-client.ts";
import { isSvgFile, isUploadPending } from "#shared/runtime/files/file-kinds.ts";
import { textFields } from "#shared/runtime/ground/page/text-fields.ts";
import { AttachmentCard } from "../../components/attachment/attachment-card.tsx";
import { Chip, ChipRow, CornerButton } from "../../components/attachment/attachment-chip.tsx";
import { useAttachmentUrls } from "../../components/attachment/use-attachment-urls.ts";
import { Tooltip } from "../../components/tooltip/tooltip.tsx";
import { useFocusNeighbor } from "../../components/use-focus-neighbor.ts";

/**
 * Half of its 16 pixels hang below the chip, and the shift by 8 pixels centres it.
 */
const ErrorMark = styled.span`
  position: absolute;
  bottom: -8px;
  left: calc(50% - 8px);
  width: 16px;
  border-radius: 50%;
  background: var(--error);
  color: var(--on-media-text);
  font-size: 11px;
  font-weight: 700;
  line-height: 16px;
  text-align: center;
`;

/** The button that removes the next file, or else the text. The card has a button too, which goes with this one. */
const afterRemoval = `li > button, ${textFields}`;

interface ComposerFileChipsProps {
  files: readonly ComposerAttachment[];
  onRemove(id: string): void;
  onFileClick?(file: ComposerAttachment): void;
}

/** The attachments of the message that is being written. */
export function ComposerFileChips(props: ComposerFileChipsProps) {
  const { files } = props;
  // Files without a stored picture add nothing to the list. The hooks stand before the early
  // return for an empty list because React needs them in the same order on every render.
  const storedUrls = useAttachmentUrls(files.flatMap((file) => storedPicturePath(file) ?? []));
  const handlers = useRef(props);
  // Renews the callbacks after each render and before the browser paints, so a click finds the
  // latest ones although the ref itself stays the same.
  useLayoutEffect(() => {
    handlers.current = props;
  });
  if (files.length === 0) return null;
  // Passed as a boolean, since a parent's inline callback would be a new function on each render
  // and defeat the memo.
  const canOpen = props.onFileClick !== undefined;
  return (
    <ChipRow aria-label={t`Attachments`}>
      {files.map((file) => {
        const url = file.previewUrl ?? "";
        const src = isLocalUrl(url) ? url : storedUrls.get(url);
        return <FileChip key={file.id} {...{ file, src, canOpen, handlers }} />;
      })}
    </ChipRow>
  );
}

/**
 * Each prop is compared by identity to decide whether the chip is drawn again, so a fresh object
 * or function made during render would undo that.
 */
interface FileChipProps {
  file: ComposerAttachment;
  src?: string;
  canOpen: boolean;
  /** The latest ones, so that a step of one file draws no other chip again. */
  handlers: RefObject<ComposerFileChipsProps>;
}

const FileChip = memo(function FileChip({ file, src, canOpen, handlers }: FileChipProps) {
  const { id, name, status } = file;
  const isUploading = isUploadPending(status);
  // Without a network it stays so for long, and a picture is at hand all the same.
  const isLoading = isUploading && !src;
  // False unless the file failed, which also hides the mark. A failure without a message gets the
  // general text.
  const reason = status === "error" && (file.errorMessage || t`Unsupported file type`);
  const open = () => handlers.current.onFileClick?.(file);
  const remover = useRef<HTMLButtonElement>(null);
  // Works on the remove button, which disappears together with its chip; the selector names where
  // focus may go next.
  useFocusNeighbor(remover, afterRemoval);
  return (
    <Chip aria-busy={isUploading} onClick={() => isLoading || open()}>
      <AttachmentCard
        fileType={file.fileType}
        fileName={name}
        imageSrc={src}
        hasError={status === "error"}
        isLoading={isLoading}
        onOpen={canOpen ? open : undefined}
      />
      {reason && (
        <Tooltip content={reason} side="bottom">
          <ErrorMark role="img" aria-label={reason}>
            !
          </ErrorMark>
        </Tooltip>
      )}
      <CornerButton
        ref={remover}
        aria-label={t`Remove ${name}`}
        onClick={() => handlers.current.onRemove(id)}
      >
        <XIcon weight="bold" size={10} />
      </CornerButton>
    </Chip>
  );
});

/**
 * Gives a path only for pictures whose preview is not local. Null means there is nothing to look
 * up: another kind of file, no preview yet, or a URL that the page can show itself.
 */
function storedPicturePath(file: ComposerAttachment): string | null {
  const { fileType, mimeType, name, previewUrl } = file;
  const isPicture = fileType === "image" || isSvgFile(mimeType, name);
  return isPicture && previewUrl && !isLocalUrl(previewUrl) ? previewUrl : null;
}
