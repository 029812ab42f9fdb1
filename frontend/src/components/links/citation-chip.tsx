/*
 * Draws a link as a grid row with an icon and a label, and below them an optional subtitle and
 * quotation. The same content ends up in one of three forms: a plain block, a link, or a link with
 * a hover preview. Clicks go through the shared link handler and are then reported to the caller.
 */
import type { MouseEvent } from "react";
import styled from "styled-components";
import type { LinkChipView } from "#shared/runtime/conversation/links/link-chip-view.ts";
import { canRunAsScript } from "#shared/url/link-checks.ts";
import { linkHostname } from "#shared/url/web-address.ts";
import { smoothCorners } from "../tokens/corners.ts";
import { oneLine, twoLines } from "../tokens/one-line.ts";
import { followLink } from "./follow-link.ts";
import { LinkHoverPreview } from "./link-hover-preview.tsx";
import { LinkIcon } from "./link-icon.tsx";

/**
 * The hover colour asks for an address, so the form without a link doesn't look clickable.
 */
const Row = styled.a`
  display: grid;
  grid-template-columns: 18px minmax(0, 1fr);
  gap: 2px 8px;
  padding: 8px 10px;
  color: var(--text-primary);
  font-size: 13px;
  line-height: 18px;
  text-decoration: none;
  ${smoothCorners("12px")}

  &[href]:is(:hover, :focus-visible) {
    background: var(--fill-hover);
  }
`;

const IconCell = styled.span`
  display: grid;
  place-items: center;
  height: 18px;
`;

const Label = styled.span`
  ${oneLine}
  font-weight: 500;
`;

const Subtitle = styled.span`
  ${oneLine}
  grid-column: 2;
  color: var(--text-muted);
  font-size: 12px;
`;

const Quote = styled.span`
  ${twoLines}
  grid-column: 2;
  color: var(--text-secondary);
  font-size: 12px;
`;

interface CitationChipProps {
  view: LinkChipView;
  citedText?: string;
  onOpen?(): void;
}

/** A link as a row of a list of sources. */
export function CitationChip({ view, citedText = view.citedText, onOpen }: CitationChipProps) {
  const { href, hoverKey, isInternal } = view;
  // Only a missing subtitle is replaced, by the host name for outside links; an empty one stays
  // empty and its line is left out.
  const subtitle = view.subtitle ?? (isInternal ? "" : linkHostname(href));
  const content = (
    <>
      <IconCell aria-hidden="true">
        <LinkIcon view={view} />
      </IconCell>
      <Label>{view.label}</Label>
      {subtitle && <Subtitle>{subtitle}</Subtitle>}
      {citedText && <Quote>{`"${citedText}"`}</Quote>}
    </>
  );
  // Such an address gets neither a link nor a handler, but its text is still shown.
  if (canRunAsScript(href)) return <Row as="div">{content}</Row>;

  const open = (event: MouseEvent) => {
    // This stops the browser's own navigation, so the address isn't opened twice.
    followLink(event, href);
    onOpen?.();
  };
  const row = (
    <Row href={href} onClick={open}>
      {content}
    </Row>
  );
  if (!hoverKey) return row;
  // Leaving the preview out for an internal link makes the wrapper load the file's preview instead
  // of describing a web page.
  return (
    <LinkHoverPreview url={hoverKey} preview={isInternal ? undefined : view}>
      {row}
    </LinkHoverPreview>
  );
}
