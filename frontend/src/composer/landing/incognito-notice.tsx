/*
 * Draws the banner that tells the user about incognito: an icon tile beside a bold title and a
 * smaller description, with built-in texts where the caller gives none.
 */
import { t } from "@lingui/core/macro";
import { DetectiveIcon } from "@phosphor-icons/react/Detective";
import styled from "styled-components";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { bodyLineHeight, fontSizes, spacing } from "../../components/tokens/sizes.ts";

/**
 * Each colour tries a thread banner variable first and falls back to the incognito one, so an
 * ancestor can recolour the notice by setting the former.
 */
const Notice = styled.div`
  display: flex;
  align-items: center;
  gap: ${spacing.lg}px;
  padding: ${spacing.lg}px ${spacing.xl}px;
  border: 1px solid var(--thread-banner-border, var(--incognito-border));
  background: var(--thread-banner-bg, var(--incognito-bg-elevated));
  color: var(--thread-banner-text, var(--incognito-text));
  font-size: ${fontSizes.body}px;
  line-height: ${bodyLineHeight};
  ${smoothCorners("28px")}
`;

/**
 * The 18px corner is half of the 36px side, and `flex: none` keeps a long description from
 * squeezing the tile.
 */
const Tile = styled.span`
  display: grid;
  flex: none;
  place-content: center;
  width: 36px;
  height: 36px;
  background: var(--thread-banner-border, var(--incognito-border));
  ${smoothCorners("18px")}
`;

const Description = styled.p`
  color: var(--thread-banner-muted, var(--incognito-text-muted));
  font-size: ${fontSizes.small}px;
`;

/**
 * The defaults step in for undefined only, so an empty string shows as an empty text.
 */
export function IncognitoNotice({ title, description }: { title?: string; description?: string }) {
  return (
    <Notice role="note">
      <Tile>
        <DetectiveIcon size={20} weight="fill" />
      </Tile>
      <div>
        <strong>{title ?? t`Incognito is on`}</strong>
        <Description>
          {description ??
            t`Incognito browser pages are visible only to you and forgotten when closed. Chats are visible only to you and auto-delete after 1 hour of inactivity. Files created during the chat are saved.`}
        </Description>
      </div>
    </Notice>
  );
}
