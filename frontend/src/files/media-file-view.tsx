/*
 * Shows a picture, film or sound under the file header. The content supplies the kind and the
 * address, and hears back when playing starts or the element fails. Once it holds a decode error,
 * a notice replaces the medium. Sound stands alone, while the other kinds can be zoomed.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import type { FileContent } from "#shared/runtime/files/open-file/file-content.ts";
import type { FileTab } from "#shared/runtime/files/open-file/tab/file-tab.ts";
import { pictureGround } from "../components/tokens/surfaces.ts";
import { ZoomablePreview } from "../components/zoomable-preview/zoomable-preview.tsx";
import { FileNotice } from "./file-notices.tsx";
import { FileHeader } from "./header/file-header.tsx";
import { takesKeys } from "./takes-keys.ts";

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

  img {
    background: ${pictureGround};
  }
`;

export const MediaFileView = observer(function MediaFileView({ tab }: { tab: FileTab }) {
  return (
    <>
      <FileHeader tab={tab} />
      <MediaPreview content={tab.content} active={takesKeys(tab)} />
    </>
  );
});

interface MediaPreviewProps {
  content: FileContent;
  /** Whether keys zoom into it. */
  active: boolean;
}

/** A picture, a film or a sound. */
export const MediaPreview = observer(function MediaPreview({ content, active }: MediaPreviewProps) {
  const { mediaKind } = content;
  if (content.mediaDecodeError) {
    return <FileNotice content={content}>{t`This format can't be previewed here`}</FileNotice>;
  }
  // The content object itself is the reset key, so zoom is tied to the opened content and not to
  // its path.
  return (
    <Area>
      {mediaKind === "audio" ? (
        <Medium content={content} />
      ) : (
        <ZoomablePreview active={active} resetKey={content}>
          <Medium content={content} />
        </ZoomablePreview>
      )}
    </Area>
  );
});

const Medium = observer(function Medium({ content }: { content: FileContent }) {
  const { fileName, mediaKind, mediaPreviewUri } = content;
  // Shared by the player and the picture. A null address becomes undefined, which makes React
  // leave out the src attribute.
  const medium = {
    src: mediaPreviewUri ?? undefined,
    onError: () => void content.explainMediaFailure(),
  };
  if (mediaKind === "audio" || mediaKind === "video") {
    // The kind doubles as the tag name. The capital letter matters: JSX would take a lower-case
    // name for a literal element.
    const Player = mediaKind;
    const onPlay = () => {
      content.hasPlayed = true;
    };
    return <Player {...medium} onPlay={onPlay} aria-label={fileName} controls tabIndex={0} />;
  }
  // Any kind but audio and video ends up here. Native dragging is off so that a press and move
  // does not pick up the image.
  return <img {...medium} alt={fileName} draggable={false} />;
});
