/*
 * Draws the body of a link preview: an optional picture on top, then a row with the favicon, the
 * title and the domain. `pageCard` turns a link's chip view into the props that `LinkPreviewCard`
 * takes. It leaves the picture out when the gate refuses it.
 */
import styled from "styled-components";
import { closedPage } from "#shared/file-host-bridge/closed-page.ts";
import type { LinkChipView } from "#shared/runtime/conversation/links/link-chip-view.ts";
import { linkHostname } from "#shared/url/web-address.ts";
import { Favicon } from "../icon/favicon.tsx";
import type { PictureGate } from "../picture-gate.ts";
import { oneLine, twoLines } from "../tokens/one-line.ts";

const Thumb = styled.img`
  display: block;
  width: 100%;
  height: 150px;
  border: none;
  object-fit: cover;
  pointer-events: none;
`;

const Row = styled.div`
  display: flex;
  align-items: center;
  gap: 10px;
  padding: 10px 12px;
  font-size: 13px;
  line-height: 1.35;

  & > :first-child {
    flex: none;
  }
`;

const Texts = styled.div`
  min-width: 0;
`;

const Title = styled.div`
  ${twoLines}
  color: var(--text-primary);
  font-weight: 500;
`;

const Domain = styled.div`
  ${oneLine}
  color: var(--text-muted);
  font-weight: 400;
`;

export interface LinkPreviewCardProps {
  url: string;
  thumb?: string | null;
  /**
   * With "html", `thumb` holds the markup of a page, which goes into an inert iframe; with "image"
   * it is the `src` of a picture.
   */
  thumbKind?: "image" | "html";
  faviconUrl?: string | null;
  domain: string;
  title?: string;
}

export function LinkPreviewCard({
  url,
  thumb,
  thumbKind = "image",
  faviconUrl,
  domain,
  title,
}: LinkPreviewCardProps) {
  return (
    <>
      {thumb && thumbKind === "html" && (
        <Thumb
          as="iframe"
          srcDoc={closedPage(thumb, 'sandbox="allow-scripts" scrolling="no"')}
          title={title}
          inert
        />
      )}
      {thumb && thumbKind === "image" && <Thumb src={thumb} alt="" loading="lazy" />}
      <Row>
        <Favicon url={url} faviconUrl={faviconUrl} size={14} />
        <Texts>
          {title && <Title>{title}</Title>}
          <Domain>{domain}</Domain>
        </Texts>
      </Row>
    </>
  );
}

export function pageCard(
  url: string,
  view: LinkChipView,
  gate: PictureGate | null,
): LinkPreviewCardProps {
  const { label, previewImage, iconDescriptor: icon } = view;
  // Only an explicit false drops the picture: with a null gate the optional call gives undefined,
  // and the picture stays.
  const thumb = previewImage && gate?.mayLoad(previewImage) === false ? null : previewImage;
  // Where no hostname is found, the whole address stands in as the domain, and with an empty label
  // as the title too.
  const domain = linkHostname(url) || url;
  const faviconUrl = icon.kind === "favicon" ? icon.url : null;
  return { url, thumb, faviconUrl, domain, title: label || domain };
}
