/*
 * Draws one file in a modal over the page, below a header with its name, a close button and, where
 * the content allows it, a button that moves it to a tab. Mounting the lightbox starts a load
 * unless the content is loaded already. The preview then reads the state of the content and picks
 * the one view that fits. When a link or the tab button leads elsewhere, the lightbox closes first
 * and then tells its owner. Drawn by itself, the preview starts no load other than the retry after
 * a failure.
 */
import { t } from "@lingui/core/macro";
import { ArrowSquareOutIcon } from "@phosphor-icons/react/ArrowSquareOut";
import { XIcon } from "@phosphor-icons/react/X";
import { observer } from "mobx-react-lite";
import { useEffect } from "react";
import styled from "styled-components";
import type { FileContent } from "#shared/runtime/files/open-file/file-content.ts";
import { IconButton } from "../components/button/icon-button.tsx";
import { useSpokenPart } from "../components/modal/dialog-speech.tsx";
import { Modal } from "../components/modal/modal.tsx";
import { onDemand } from "../components/on-demand.tsx";
import { documentLayers } from "../components/tokens/layers.ts";
import { oneLine } from "../components/tokens/one-line.ts";
import { Tooltip } from "../components/tooltip/tooltip.tsx";
import { runtime } from "../runtime.ts";
import { DocumentEditor } from "./editor/document-on-demand.ts";
import { pictureGateOf } from "./editor/document-pictures.ts";
import { findPicture } from "./editor/find-picture.ts";
import { openDocumentLink } from "./editor/open-document-link.ts";
import { FileFailure, FileLoading, FileNotice } from "./file-notices.tsx";
import { HtmlPreview } from "./html-file-view.tsx";
import { MediaPreview } from "./media-file-view.tsx";

/**
 * The dynamic import lets the code of this view load apart from the lightbox, when a text is to be
 * shown in it.
 */
const ReadOnlyText = onDemand(
  async () => (await import("./editor/read-only-text.tsx")).ReadOnlyText,
);

/**
 * Takes 760px where the window is at least 858px high, and the window's height less 98px below
 * that: 602px in a window of 700px.
 */
const Panel = styled.div`
  display: flex;
  flex-direction: column;
  height: min(760px, 100vh - 98px);
`;

/**
 * Two side columns of equal width keep the name in the middle, even when the left one holds an
 * empty span. `minmax(0, 1fr)` lets a long name shrink instead of pushing the close button out.
 */
const Header = styled.header`
  display: grid;
  flex: none;
  grid-template-columns: 44px minmax(0, 1fr) 44px;
  align-items: center;
  justify-items: center;
  height: 44px;
  border-bottom: 1px solid var(--border);
`;

const Name = styled.h2`
  max-width: 100%;
  font-size: 13px;
  font-weight: 500;
  ${oneLine}
`;

interface FileContentLightboxProps {
  content: FileContent;
  onClose(): void;
  /** For a page that would cover the tab of the file. */
  onOpenInTab?(): void;
}

/** Shows one file over the page, for as long as it is drawn. */
export const FileContentLightbox = observer(function FileContentLightbox(
  props: FileContentLightboxProps,
) {
  const { content, onClose } = props;
  // Runs again for another content object, but not when its load state changes. A failed load is
  // therefore not started over in a loop; from there on the retry button does it.
  useEffect(() => {
    // What was made from bytes of this page has no other place to be read from.
    if (content.loadState !== "loaded") void content.load(runtime);
  }, [content]);
  return (
    <Modal
      onClose={onClose}
      maxWidth={1120}
      zIndex={documentLayers.fileLightbox}
      escapeBlursFields={false}
    >
      <Panel>
        <LightboxHeader {...props} />
        <FileContentPreview
          content={content}
          onLeave={() => {
            // A link followed in the preview takes the same way out as the tab button, so the
            // owner hears of both.
            onClose();
            props.onOpenInTab?.();
          }}
        />
      </Panel>
    </Modal>
  );
});

const LightboxHeader = observer(function LightboxHeader(props: FileContentLightboxProps) {
  const { content, onClose, onOpenInTab } = props;
  const titleId = useSpokenPart("title");
  const openInTab = () => {
    // When no tab was opened, the lightbox stays as it is and the owner is not told.
    if (!content.openInFileTab(runtime)) return;
    onClose();
    onOpenInTab?.();
  };
  return (
    <Header>
      {content.canOpenInFileTab ? (
        <Tooltip content={t`Open in file tab`}>
          <IconButton $variant="plain" aria-label={t`Open in file tab`} onClick={openInTab}>
            <ArrowSquareOutIcon size={16} />
          </IconButton>
        </Tooltip>
      ) : (
        <span />
      )}
      <Name id={titleId}>{content.fileName}</Name>
      <Tooltip content={t`Close`}>
        <IconButton $variant="plain" aria-label={t`Close`} onClick={onClose}>
          <XIcon size={16} />
        </IconButton>
      </Tooltip>
    </Header>
  );
});

/** A file without anything around it, in the one way that fits it. */
export const FileContentPreview = observer(function FileContentPreview({
  content,
  onLeave,
}: {
  content: FileContent;
  /** A link has led to something that this covers. */
  onLeave(): void;
}) {
  const { fileTier, loadError, loadState } = content;
  // A load with source already at hand passes this by, so text on the screen is not swapped for a
  // spinner.
  if (loadState === "loading" && content.source.length === 0) {
    return <FileLoading content={content} />;
  }
  if (loadState === "error") {
    return <FileFailure text={loadError} onRetry={() => void content.load(runtime)} />;
  }
  // Asked before the kind of the file, so a huge picture or page gets the notice too.
  if (fileTier === "huge") {
    return <FileNotice content={content}>{t`File too large to preview`}</FileNotice>;
  }
  // Media goes before the HTML preview: content that counts as both is shown as media.
  if (content.mediaKind) return <MediaPreview content={content} active />;
  if (content.isPreviewable) return <HtmlPreview content={content} active />;
  if (fileTier === "text") {
    // Text that opens in preview mode by default is drawn as a document, other text as plain
    // source. Neither can be edited here.
    return content.defaultEditorMode === "preview" ? (
      <DocumentEditor
        readOnly
        value={content.text}
        onLinkOpen={(href, options) => {
          // Leaves only if the link was opened and was meant to come to the front. One opened
          // without `activate` keeps the reader in the preview.
          if (openDocumentLink(content, href, options) && options.activate) onLeave();
        }}
        resolvePicture={(src) => findPicture(content, src)}
        pictureGate={pictureGateOf(content)}
      />
    ) : (
      <ReadOnlyText content={content} />
    );
  }
  return <FileNotice content={content}>{t`Preview not supported`}</FileNotice>;
});
