import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { useContext } from "react";
import styled, { css, keyframes } from "styled-components";
import type { ToolCallStore } from "#shared/runtime/conversation/tool-calls/tool-call-store.ts";
import { ResourceChip } from "../../components/links/resource-chip.tsx";
import { PageServicesContext } from "../../components/page-services.ts";

const pulse = keyframes`
  from, to { opacity: 0.4; }
  50% { opacity: 0.7; }
`;

const Box = styled.button.attrs({ type: "button" })<{ $isLoaded: boolean }>`
  position: relative;
  display: block;
  width: 100%;
  min-height: ${({ $isLoaded }) => ($isLoaded ? 0 : 160)}px;
  overflow: hidden;
  border: none;
  border-radius: 6px;
  background: var(--scrim);

  #root &&:enabled {
    cursor: pointer;
  }

  img {
    display: block;
    width: 100%;
    max-height: 520px;
    object-fit: contain;
    opacity: ${({ $isLoaded }) => ($isLoaded ? 1 : 0)};
    transition: opacity 0.2s;
  }
`;

const Placeholder = styled.span<{ $pulses: boolean }>`
  position: absolute;
  inset: 0;
  display: grid;
  place-items: center;
  color: var(--text-muted);
  font-size: 12px;
  ${({ $pulses }) => $pulses && css`animation: ${pulse} 2s infinite;`}
`;

interface ImageCardProps {
  store: ToolCallStore;
  onClick?(): void;
}

/** The picture that a call has made or looked at. */
export const ImageCard = observer(function ImageCard({ store, onClick }: ImageCardProps) {
  const { imageUrl, imageCardPlaceholder: placeholder } = store;
  const isClickable = store.imageCardState === "ready" && onClick !== undefined;
  return (
    <Box $isLoaded={store.imgLoaded} disabled={!isClickable} onClick={onClick}>
      {placeholder && <Placeholder $pulses={placeholder.shimmer}>{placeholder.label}</Placeholder>}
      {imageUrl && !store.imgError && (
        <img
          // A second try may bring the same address.
          key={String(store.retried)}
          src={imageUrl}
          alt={store.body.containerImage?.path ?? store.imagePath ?? t`Preview`}
          data-image-source-url={store.imageSourceUrl ?? imageUrl}
          onLoad={() => store.handleImageLoad()}
          onError={() => store.handleImageError()}
        />
      )}
    </Box>
  );
});

export function PaintedImageCard({ url, onClick }: { url: string; onClick?(): void }) {
  const { embeds } = useContext(PageServicesContext) ?? {};
  if (embeds === "none") return <ResourceChip href={url}>{t`Preview`}</ResourceChip>;
  return (
    <Box $isLoaded disabled={!onClick} onClick={onClick}>
      <img src={url} alt={t`Preview`} data-image-source-url={url} />
    </Box>
  );
}
