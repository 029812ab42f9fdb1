import { t } from "@lingui/core/macro";
import { CheckIcon } from "@phosphor-icons/react/Check";
import { ImageIcon } from "@phosphor-icons/react/Image";
import { ImageBrokenIcon } from "@phosphor-icons/react/ImageBroken";
import { VideoCameraIcon } from "@phosphor-icons/react/VideoCamera";
import { type ReactNode, useEffect, useState } from "react";
import styled from "styled-components";
import { parseUrl } from "#shared/url/own-addresses.ts";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { Tooltip } from "../../components/tooltip/tooltip.tsx";
import { useCopyFeedback } from "../copy-feedback.ts";
import { ImageLightboxModal } from "./image-lightbox-modal.tsx";

const Tile = styled.span`
  display: inline-grid;
  place-items: center;
  width: 40px;
  height: 40px;
  border: 1px solid var(--border);
  background: var(--bg-elevated);
  color: var(--text-muted);
  vertical-align: middle;
  ${smoothCorners("12px")}

  &:is(button):is(:hover, :focus-visible) {
    border-color: var(--border-visible);
    color: var(--text-primary);
  }
`;

const Picture = styled.img`
  max-width: 100%;
  max-height: 400px;
  object-fit: contain;
  vertical-align: middle;
  cursor: zoom-in;
  ${smoothCorners("12px")}

  &:hover {
    opacity: 0.9;
  }
`;

const Video = styled.video`
  width: 100%;
  height: auto;
  ${smoothCorners("12px")}
`;

type LoadState = "loading" | "loaded" | "error";

const imageTimeoutMs = 10_000;

/** For the life of the page, so that a row which is drawn again has its height at once. */
const loadedImages = new Set<string>();

export function ImageEmbed({ src, alt }: { src: string; alt?: string }) {
  const [state, setState] = useState<LoadState>(loadedImages.has(src) ? "loaded" : "loading");
  const [isLarge, setLarge] = useState(false);

  useEffect(() => {
    if (state === "loaded") loadedImages.add(src);
    if (state !== "loading") return;
    const timer = setTimeout(() => setState("error"), imageTimeoutMs);
    return () => clearTimeout(timer);
  }, [src, state]);

  const tooltip = alt ? `${alt} — ${src}` : src;
  return (
    <>
      {state === "error" && (
        <CopyLinkTile src={src} tooltip={tooltip} icon={<ImageBrokenIcon size={20} />} />
      )}
      {state === "loading" && (
        <WaitingTile tooltip={parseUrl(src)?.hostname || t`image`} icon={<ImageIcon size={18} />} />
      )}
      <Picture
        src={src}
        alt={alt || t`Image`}
        // It may still come.
        hidden={state !== "loaded"}
        onLoad={() => setState("loaded")}
        onError={() => setState("error")}
        onClick={(event) => setLarge(!event.currentTarget.closest("a[href]"))}
      />
      {isLarge && <ImageLightboxModal src={src} alt={alt} onClose={() => setLarge(false)} />}
    </>
  );
}

export function VideoEmbed({ src }: { src: string }) {
  const [state, setState] = useState<LoadState>("loading");
  if (state === "error") {
    return <CopyLinkTile src={src} tooltip={src} icon={<VideoCameraIcon size={20} />} />;
  }
  return (
    <>
      {state === "loading" && (
        <WaitingTile
          tooltip={parseUrl(src)?.hostname || t`video`}
          icon={<VideoCameraIcon size={18} />}
        />
      )}
      <Video
        src={src}
        controls
        tabIndex={0}
        preload="metadata"
        hidden={state === "loading"}
        onLoadedMetadata={() => setState("loaded")}
        onError={() => setState("error")}
      />
    </>
  );
}

interface TileProps {
  tooltip: string;
  icon: ReactNode;
}

function WaitingTile({ tooltip, icon }: TileProps) {
  return (
    <Tooltip content={tooltip}>
      <Tile>{icon}</Tile>
    </Tooltip>
  );
}

function CopyLinkTile({ src, tooltip, icon }: TileProps & { src: string }) {
  const { copied, copy } = useCopyFeedback();
  const label = copied ? t`Copied link` : tooltip;
  return (
    <Tooltip content={label}>
      <Tile as="button" type="button" aria-label={label} onClick={() => copy(src)}>
        {copied ? <CheckIcon size={18} /> : icon}
      </Tile>
    </Tooltip>
  );
}
