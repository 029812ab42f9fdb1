/*
 * Draws one announcement as a card that opens on a click and has a button to dismiss it. The card
 * doesn't know its place: the stack passes it in as `style`, and the card reports its height back
 * through `onMeasure`, from which the stack works out the places.
 */
import { t } from "@lingui/core/macro";
import { FilesIcon } from "@phosphor-icons/react/Files";
import { GiftIcon } from "@phosphor-icons/react/Gift";
import { HandWavingIcon } from "@phosphor-icons/react/HandWaving";
import { LightningIcon } from "@phosphor-icons/react/Lightning";
import { SparkleIcon } from "@phosphor-icons/react/Sparkle";
import { WrenchIcon } from "@phosphor-icons/react/Wrench";
import { XIcon } from "@phosphor-icons/react/X";
import { type CSSProperties, useLayoutEffect, useRef } from "react";
import styled from "styled-components";
import type { Announcement } from "#shared/runtime/workspace/preferences/announcements.ts";
import { ChromeIconButton } from "../../components/button/chrome-icon-button.tsx";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { bodyLineHeight, fontSizes, spacing } from "../../components/tokens/sizes.ts";
import { minCardHeight } from "./stack-layout.ts";

/**
 * An icon name that isn't listed here falls back to `sparkle` when the card is drawn.
 */
const icons = {
  tools: <WrenchIcon size={18} weight="fill" />,
  lightning: <LightningIcon size={18} weight="fill" />,
  sparkle: <SparkleIcon size={18} weight="fill" />,
  wave: <HandWavingIcon size={18} weight="fill" />,
  gift: <GiftIcon size={18} weight="fill" />,
  files: <FilesIcon size={18} weight="fill" />,
};

/**
 * Pairs of colour stops, put as they are into a `linear-gradient`; a card without an accent gets
 * blue.
 */
const gradients = {
  coral: "#ff9a76, #f0506e",
  amber: "#fbc64d, #f08a24",
  violet: "#b48cf8, #7450e8",
  blue: "#62b0ff, #3667ec",
  green: "#5fd89a, #1f9d6b",
};

/**
 * Declared before `Frame`, whose styles refer to it. It is transparent but not removed, so the
 * keyboard can reach it, and the focus then makes it visible.
 */
const CloseButton = styled(ChromeIconButton)`
  position: absolute;
  top: ${spacing.field}px;
  right: ${spacing.field}px;
  opacity: 0;
`;

/**
 * Stands on the foot of the stack and is raised by a transform. Scaling from the top keeps the
 * upper edge where the layout put it: a card of 100px at scale 0.97 loses 3px at its foot and none
 * at the edge that peeks out.
 */
const Frame = styled.div`
  position: absolute;
  inset: auto 0 0;
  transform-origin: top;
  transition: transform 0.34s cubic-bezier(0.2, 0, 0, 1), opacity 0.24s;

  @starting-style {
    opacity: 0;
  }

  &:is(:hover, :focus-within) ${CloseButton} {
    opacity: 1;
  }
`;

/**
 * The whole card is a button, so the close button has to be its sibling: buttons can't be nested
 * in HTML.
 */
const Face = styled.button`
  display: flex;
  align-items: center;
  gap: ${spacing.lg}px;
  width: 100%;
  min-height: ${minCardHeight}px;
  padding: 14px 28px 14px 14px;
  border: 0;
  background: var(--bg-elevated);
  box-shadow: inset 0 0 0 1px var(--border), 0 4px 16px var(--scrim);
  color: var(--text-secondary);
  font-size: ${fontSizes.small}px;
  line-height: ${bodyLineHeight};
  text-align: start;
  ${smoothCorners("var(--radius-lg)")}
`;

const Tile = styled.span`
  display: grid;
  flex: none;
  place-items: center;
  width: 34px;
  height: 34px;
  color: white;
  ${smoothCorners("var(--radius-md)")}
`;

const Title = styled.strong`
  display: block;
  color: var(--text-primary);
  font-size: ${fontSizes.body}px;
`;

interface AnnouncementCardProps {
  card: Announcement;
  style: CSSProperties;
  onMeasure(height: number): void;
  onOpen(): void;
  onDismiss(): void;
}

export function AnnouncementCard({
  card,
  style,
  onMeasure,
  onOpen,
  onDismiss,
}: AnnouncementCardProps) {
  const frame = useRef<HTMLDivElement>(null);
  // Without a dependency list this measures after every render, before the browser paints, so a
  // changed text is noticed too. `offsetHeight` leaves transforms out, so a scaled card still
  // reports its full height. The receiver must ignore an unchanged height, or the two would render
  // each other endlessly.
  useLayoutEffect(() => onMeasure(frame.current?.offsetHeight ?? minCardHeight));
  return (
    <Frame ref={frame} style={style}>
      <Face type="button" onClick={onOpen}>
        <Tile
          style={{ background: `linear-gradient(135deg, ${gradients[card.accent ?? "blue"]})` }}
        >
          {icons[card.icon] ?? icons.sparkle}
        </Tile>
        <span>
          <Title>{card.title}</Title>
          {card.subtitle}
        </span>
      </Face>
      <CloseButton $size={22} aria-label={t`Dismiss`} onClick={onDismiss}>
        <XIcon />
      </CloseButton>
    </Frame>
  );
}
