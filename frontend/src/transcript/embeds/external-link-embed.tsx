import { observer } from "mobx-react-lite";
import { type MouseEvent, useContext } from "react";
import styled from "styled-components";
import { useMessageLinkFor } from "../../components/links/link-context.ts";
import { LinkPreviewCard, pageCard } from "../../components/links/link-preview-card.tsx";
import { ResourceChip } from "../../components/links/resource-chip.tsx";
import { PictureGateContext } from "../../components/picture-gate.ts";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { runtime } from "../../runtime.ts";

const Card = styled.a`
  display: block;
  max-width: 360px;
  margin: 8px 0;
  overflow: hidden;
  border: 1px solid var(--border);
  background: var(--bg-elevated);
  text-decoration: none;
  ${smoothCorners("14px")}

  &:is(:hover, :focus-visible) {
    background: var(--bg-hover);
  }
`;

/** The card of an outside page; a link when the message knows nothing about the page. */
export const ExternalLinkEmbed = observer(function ExternalLinkEmbed({
  url,
  label,
}: {
  url: string;
  label: string;
}) {
  const gate = useContext(PictureGateContext);
  const page = useMessageLinkFor(url);
  if (!page || !/^https?:\/\//i.test(page.href)) {
    return <ResourceChip href={url}>{label || url}</ResourceChip>;
  }
  const open = (event: MouseEvent) => {
    event.preventDefault();
    // The card may stand inside a link, which would open as well.
    event.stopPropagation();
    runtime.utils.openUrl(page.href);
  };
  return (
    <Card className="tovane-embed-card" href={page.href} onClick={open}>
      <LinkPreviewCard {...pageCard(page.href, page, gate)} />
    </Card>
  );
});
