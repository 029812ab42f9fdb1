import { t } from "@lingui/core/macro";
import { DownloadSimpleIcon } from "@phosphor-icons/react/DownloadSimple";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import type { MediaKind } from "#shared/runtime/files/file-paths.ts";
import type { FileTab } from "#shared/runtime/files/tab/file-tab.ts";
import { Button } from "../components/button/button.tsx";
import { tint } from "../components/tokens/colors.ts";
import { ZoomablePreview } from "../components/zoomable-preview/zoomable-preview.tsx";
import { FileNotice } from "./file-notices.tsx";
import { FileHeader } from "./header/file-header.tsx";
import { takesKeys } from "./takes-keys.ts";

const square = tint("--text-primary", 0.05);

const Area = styled.div`
  display: grid;
  flex: 1;
  place-items: center;
  min-height: 0;

  img,
  video {
    max-width: 100%;
    max-height: 100%;
    user-select: none;
  }

  audio {
    width: min(480px, 90%);
  }

  /* What is transparent in a picture shows. */
  &[data-kind="image"] {
    background: repeating-conic-gradient(${square} 0 25%, transparent 0 50%) 0 0 / 40px 40px;
  }
`;

/** A picture, a film or a sound. */
export const MediaFileView = observer(function MediaFileView(props: {
  tab: FileTab;
  kind: MediaKind;
}) {
  const { tab, kind } = props;
  const { content } = tab;
  if (content.mediaDecodeError) {
    return (
      <>
        <FileHeader tab={tab} />
        <FileNotice content={content}>
          {t`This format can't be previewed here`}
          <Button
            left={<DownloadSimpleIcon size={14} />}
            onClick={() => void content.download()}
          >{t`Download`}</Button>
        </FileNotice>
      </>
    );
  }
  return (
    <>
      <FileHeader tab={tab} />
      <Area data-kind={kind}>
        {kind === "audio" ? (
          <Medium tab={tab} kind={kind} />
        ) : (
          <ZoomablePreview
            active={takesKeys(tab)}
            resetKey={content.mediaPreviewUri ?? content.filePath}
          >
            <Medium tab={tab} kind={kind} />
          </ZoomablePreview>
        )}
      </Area>
    </>
  );
});

const Medium = observer(function Medium({ tab, kind }: { tab: FileTab; kind: MediaKind }) {
  const { content } = tab;
  const medium = {
    src: content.mediaPreviewUri ?? undefined,
    onError: () => content.setMediaDecodeError(true),
  };
  if (kind === "image") return <img {...medium} alt={content.fileName} draggable={false} />;
  const Player = kind;
  return <Player {...medium} aria-label={content.fileName} controls />;
});
