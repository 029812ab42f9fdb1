import styled, { css } from "styled-components";
import { raised } from "../tokens/colors.ts";
import { smoothCorners } from "../tokens/corners.ts";
import { cardPadding, spacing } from "../tokens/sizes.ts";

interface CardProps {
  /** An outlined card shows the page through it. */
  $variant?: "filled" | "outline";
}

/** Controls in a filled card take a colour of their own, to stand out from it. */
const filledCard = css`
  --control-bg: var(--card-bg-hover);
  background: ${raised("--card-bg")};
`;

export const Card = styled.div<CardProps>`
  border: 1px solid var(--border);
  transition: background-color 100ms, border-color 100ms;
  ${({ $variant }) => ($variant === "outline" ? "background: transparent;" : filledCard)}
  ${smoothCorners("18px")}
`;

const cardRow = css`
  display: flex;
  gap: ${spacing.lg}px;
  padding: ${cardPadding};
`;

export const CardRow = styled(Card)`
  ${cardRow}
`;

export const PlainCardRow = styled.div`
  ${cardRow}
`;

export const CardDivider = styled.div`
  height: 1px;
  background: var(--border);
`;

export const CardIcon = styled.div`
  display: flex;
  flex: none;
  align-items: center;
  justify-content: center;
  width: 32px;
  height: 32px;
  margin-top: 3px;
  background: var(--fill-subtle);
  color: var(--text-secondary);
  ${smoothCorners("10px")}
`;

export const CardBody = styled.div`
  display: flex;
  flex: 1;
  flex-direction: column;
  gap: ${spacing.md}px;
  min-width: 0;
`;

export const CardTitleRow = styled.div`
  display: flex;
  align-items: center;
  justify-content: space-between;
  gap: ${spacing.md}px;
`;
