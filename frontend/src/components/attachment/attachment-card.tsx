/*
 * Draws one file as a small card: a thumbnail at the left, with the name above the type beside it.
 * The thumbnail shows a spinner while loading, else a picture if there is one that loads, else an
 * icon. It becomes a button only when the caller passes `onOpen` and the file is not loading. The
 * one piece of state is the address of a picture that failed.
 */
import { FileIcon } from "@phosphor-icons/react/File";
import { FileCodeIcon } from "@phosphor-icons/react/FileCode";
import { FilePdfIcon } from "@phosphor-icons/react/FilePdf";
import { FileTextIcon } from "@phosphor-icons/react/FileText";
import { type MouseEvent, type ReactElement, useState } from "react";
import styled from "styled-components";
import { fileTypeLabel, isSvgFile } from "#shared/runtime/files/file-kinds.ts";
import type { ChatFileType } from "#shared/runtime/files/thread-files.ts";
import { Spinner } from "../spinner/spinner.tsx";
import { tint } from "../tokens/colors.ts";
import { smoothCorners } from "../tokens/corners.ts";
import { oneLine } from "../tokens/one-line.ts";
import { fontSizes, spacing } from "../tokens/sizes.ts";
import { Tooltip } from "../tooltip/tooltip.tsx";

export const ATTACHMENT_CHIP_WIDTH = 180;

/**
 * The fixed first column holds the thumbnail, which spans both rows; name and type fall into the
 * second. `minmax(0, 1fr)` lets that column be narrower than its text, so a long name cannot widen
 * the card.
 */
const Card = styled.div`
  display: grid;
  grid-template: auto auto / 44px minmax(0, 1fr);
  column-gap: ${spacing.md}px;
  width: ${ATTACHMENT_CHIP_WIDTH}px;
  max-width: 100%;
  padding: ${spacing.field}px;
  border: 1px solid var(--border);
  background: var(--fill-faint);
  font-size: ${fontSizes.small}px;
  line-height: 1.35;
  text-align: left;
  cursor: default;
  ${smoothCorners("14px")}

  &[data-error="true"] {
    border-color: ${tint("--error", 0.5)};
    background: ${tint("--error", 0.1)};
  }

  &[data-loading="true"] {
    cursor: progress;
  }
`;

/**
 * This span may be rendered as a button, so padding, border and background are set here to replace
 * what the browser gives to buttons.
 */
const Thumbnail = styled.span`
  display: flex;
  grid-row: span 2;
  align-items: center;
  justify-content: center;
  width: 44px;
  height: 44px;
  padding: 0;
  overflow: hidden;
  border: none;
  background: var(--fill-subtle);
  color: var(--text-secondary);
  ${smoothCorners("8px")}

  & > img {
    width: 100%;
    height: 100%;
    object-fit: cover;
    cursor: zoom-in;
  }
`;

const Name = styled.span`
  ${oneLine}
  align-self: end;
  color: var(--text-primary);
  font-weight: 500;
`;

const Kind = styled.span`
  ${oneLine}
  color: var(--text-muted);
`;

/**
 * Kinds without an entry get the plain `FileIcon`. That includes an image whose picture is absent
 * or broken.
 */
const kindIcons: Partial<Record<ChatFileType, ReactElement>> = {
  pdf: <FilePdfIcon size={26} />,
  code: <FileCodeIcon size={26} />,
  text: <FileTextIcon size={26} />,
};

interface AttachmentCardProps {
  fileType?: ChatFileType;
  fileName: string;
  imageSrc?: string | null;
  /**
   * Without it the thumbnail stays a plain span that cannot be focused or pressed.
   */
  onOpen?(): void;
  hasError?: boolean;
  /**
   * Puts a spinner in the thumbnail and takes its button away, even if `onOpen` is given.
   */
  isLoading?: boolean;
}

/** A file of a message: its picture or the icon of its kind, its name and its type. */
export function AttachmentCard(props: AttachmentCardProps) {
  const { fileType = "binary", fileName, imageSrc, onOpen, hasError, isLoading } = props;
  // Keeps the address that failed rather than a mere flag, so a new `imageSrc` is tried again
  // without any reset.
  const [brokenSrc, setBrokenSrc] = useState<string>();
  const isPicture = fileType === "image" || isSvgFile("", fileName);
  return (
    <Card data-error={hasError} data-loading={isLoading}>
      <Thumbnail
        {...(onOpen &&
          !isLoading && {
            as: "button",
            type: "button",
            "aria-label": fileName,
            onClick(event: MouseEvent) {
              // The card may sit in an element with a click handler of its own, as in
              // `MessageAttachmentChips`; without this, one click would open the file twice.
              event.stopPropagation();
              onOpen();
            },
          })}
      >
        {isLoading ? (
          <Spinner size={18} />
        ) : isPicture && imageSrc && imageSrc !== brokenSrc ? (
          <img
            src={imageSrc}
            alt={fileName}
            decoding="async"
            draggable={false}
            onError={() => setBrokenSrc(imageSrc)}
          />
        ) : (
          (kindIcons[fileType] ?? <FileIcon size={26} />)
        )}
      </Thumbnail>
      <Tooltip content={fileName} side="bottom">
        <Name>{fileName}</Name>
      </Tooltip>
      <Kind>{fileTypeLabel(fileName)}</Kind>
    </Card>
  );
}
