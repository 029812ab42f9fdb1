import { observer } from "mobx-react-lite";
import styled from "styled-components";
import type { FileTab } from "#shared/runtime/files/tab/file-tab.ts";
import { PreviewFrame } from "../components/preview-frame/preview-frame.tsx";
import { ZoomablePreview } from "../components/zoomable-preview/zoomable-preview.tsx";
import { FileFailure, FileLoading } from "./file-notices.tsx";
import { FileHeader } from "./header/file-header.tsx";
import { takesKeys } from "./takes-keys.ts";

const Area = styled.div`
  flex: 1;
  min-height: 0;
`;

/** A web page as it looks. */
export const HtmlFileView = observer(function HtmlFileView({ tab }: { tab: FileTab }) {
  const { content } = tab;
  if (content.htmlPreviewMode === "loading") return <FileLoading content={content} />;
  return (
    <>
      <FileHeader tab={tab} />
      {content.previewSrc ? (
        <Area>
          <ZoomablePreview active={takesKeys(tab)} resetKey={content.filePath}>
            <PreviewFrame fill src={content.previewSrc} title={content.fileName} />
          </ZoomablePreview>
        </Area>
      ) : (
        <FileFailure text={content.loadError} onRetry={() => content.retryPreviewSrc()} />
      )}
    </>
  );
});
