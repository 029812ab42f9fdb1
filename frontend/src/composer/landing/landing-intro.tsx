/*
 * Draws the optional avatar, title and subtitle above an empty conversation's form, choosing a
 * default title from the flags when none is given.
 */
import { t } from "@lingui/core/macro";
import type { ReactNode } from "react";
import styled from "styled-components";
import { spacing } from "../../components/tokens/sizes.ts";

/**
 * The bottom offset counts from the holder's lower edge: for a form 120px high it is 152px, which
 * leaves a 32px gap above the form. Up to 768px wide the block joins the normal flow and keeps
 * that gap as a margin.
 */
const Block = styled.div`
  position: absolute;
  inset: auto 0 calc(100% + 32px);
  display: flex;
  flex-direction: column;
  align-items: center;
  gap: ${spacing.lg}px;
  text-align: center;
  pointer-events: none;

  @media (max-width: 768px) {
    position: static;
    margin-bottom: 32px;
  }
`;

const Title = styled.h1`
  color: var(--text-primary);
  font-size: 26px;
  font-weight: 500;
  line-height: 1.2;
`;

const Subtitle = styled.p`
  color: var(--text-secondary);
  font-size: 14px;
`;

interface LandingIntroProps {
  incognito?: boolean;
  computerManaged?: boolean;
  avatar?: ReactNode;
  title?: ReactNode;
  subtitle?: ReactNode;
}

/** The heading of an empty conversation. It hangs above the positioned form that holds it. */
export function LandingIntro(props: LandingIntroProps) {
  const { avatar, title, subtitle } = props;
  return (
    <Block>
      {avatar}
      <Title style={props.computerManaged ? { whiteSpace: "nowrap" } : undefined}>
        {title ?? defaultTitle(props)}
      </Title>
      {subtitle && <Subtitle>{subtitle}</Subtitle>}
    </Block>
  );
}

function defaultTitle({ computerManaged, incognito }: LandingIntroProps): string {
  // Tested first, so a managed computer gets this title even in incognito.
  if (computerManaged) return t`This computer is managed remotely.`;
  return incognito ? t`What can I do for you privately?` : t`What can I do for you today?`;
}
