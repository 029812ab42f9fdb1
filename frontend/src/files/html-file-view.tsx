/*
 * Shows a web page in a frame and asks before the page gets more access. A closed frame reports a
 * refusal, which is kept with the address it came from and raises the question above the page.
 * Allowing it first awaits what storedIn gets from the frame, then lets the preview out. While the
 * address loads, or when there is none, a notice stands in place of the frame.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { useRef, useState } from "react";
import styled from "styled-components";
import type { FileContent } from "#shared/runtime/files/open-file/file-content.ts";
import type { FileTab } from "#shared/runtime/files/open-file/tab/file-tab.ts";
import { fileLocationKey } from "#shared/runtime/files/places/file-location.ts";
import { Button } from "../components/button/button.tsx";
import { useIsUnread } from "../components/button/use-second-click-guard.ts";
import { PreviewFrame } from "../components/preview-frame/preview-frame.tsx";
import { storedIn } from "../components/preview-frame/stored-in.ts";
import { fontSizes, spacing } from "../components/tokens/sizes.ts";
import { ZoomablePreview } from "../components/zoomable-preview/zoomable-preview.tsx";
import { FileFailure, FileLoading, FileNotice } from "./file-notices.tsx";
import { FileHeader } from "./header/file-header.tsx";
import { takesKeys } from "./takes-keys.ts";

const Area = styled.div`
  flex: 1;
  min-height: 0;
`;

const Question = styled.div`
  display: flex;
  align-items: center;
  gap: ${spacing.lg}px;
  padding: ${spacing.md}px ${spacing.lg}px;
  color: var(--text-secondary);
  font-size: ${fontSizes.small}px;

  /* Else some browsers tell nobody of a press there. */
  button:disabled {
    pointer-events: none;
  }
`;

export const HtmlFileView = observer(function HtmlFileView({ tab }: { tab: FileTab }) {
  const { content } = tab;
  // The header waits until loading is over; until then HtmlPreview shows the loading state alone.
  return (
    <>
      {content.htmlPreviewMode !== "loading" && <FileHeader tab={tab} />}
      <HtmlPreview content={content} active={takesKeys(tab)} />
    </>
  );
});

interface HtmlPreviewProps {
  content: FileContent;
  /** Whether keys zoom into it. */
  active: boolean;
}

/** The document chooses when it comes, and what the user clicks on then. */
function AccessQuestion({ isBeside, onAllow }: { isBeside: boolean; onAllow(): void }) {
  // A press on the question while it still counts as unread raises this number and so hands the
  // guard a new value. The parent keys the question by its wording, so a changed text starts again
  // from 0.
  const [presses, setPresses] = useState(0);
  const isUnread = useIsUnread(presses);
  return (
    <Question role="status" onPointerDown={() => isUnread && setPresses(presses + 1)}>
      {isBeside
        ? t`This page wants to read the files beside it. It could send them to other sites.`
        : t`This page also uses other sites. They could read the files beside it.`}
      <Button disabled={isUnread} onClick={onAllow}>{t`Allow`}</Button>
    </Question>
  );
}

/** A web page as it looks. */
export const HtmlPreview = observer(function HtmlPreview({ content, active }: HtmlPreviewProps) {
  const { filePath, fileName, location, preview, previewSrc } = content;
  const area = useRef<HTMLDivElement>(null);
  // The address is stored with the refusal so that an old one lapses by itself: refused at address
  // A, the question hides once previewSrc is B, with no reset needed.
  const [refused, setRefused] = useState({ src: "", isBeside: false });
  // The early returns have to stay below the hooks, which React needs in the same order on each
  // render.
  if (content.htmlPreviewMode === "loading") return <FileLoading content={content} />;
  // Comes before the check for an address, so such a file gets this notice and not a failure with
  // a retry.
  if (location?.type === "computer") {
    return <FileNotice content={content}>{t`This format can't be previewed here`}</FileNotice>;
  }
  if (!previewSrc) {
    const text = content.loadError ?? preview.refusal;
    return <FileFailure text={text} onRetry={() => content.retryPreviewSrc()} />;
  }
  // The frame is looked up at the click, and its result awaited before letOut.
  const allow = async () => preview.letOut(await storedIn(area.current?.querySelector("iframe")));
  return (
    <>
      {preview.isClosed && refused.src === previewSrc && (
        <AccessQuestion
          key={String(refused.isBeside)}
          isBeside={refused.isBeside}
          onAllow={allow}
        />
      )}
      <Area ref={area}>
        <ZoomablePreview active={active} resetKey={filePath}>
          <PreviewFrame
            fill
            src={previewSrc}
            isClosed={preview.isClosed}
            stored={preview.stored}
            onRefused={(isBeside) => setRefused({ src: previewSrc, isBeside })}
            title={fileName}
            uri={location ? fileLocationKey(location) : undefined}
          />
        </ZoomablePreview>
      </Area>
    </>
  );
});
