import styled, { css } from "styled-components";
import { selectableTextStyle } from "../prose/selectable-text.ts";
import { raised } from "../tokens/colors.ts";
import { smoothCorners } from "../tokens/corners.ts";
import { clickablePosterStyle } from "./poster.ts";
import { cardRiseIn } from "./rise-in.ts";

// The cards of a transcript. What lies in a card has corners with the same centre as the card's.

const cardInset = 16;
const cardRadius = 40;
const cardMediaHeight = 200;
const frameWidth = 1;
const frameRadius = cardRadius - cardInset;

/** What the page's rules of selection read. */
interface Marked {
  "data-chrome"?: boolean;
  "data-selectable"?: boolean;
}

export const CardChrome = styled.div.attrs<Marked>({ "data-chrome": true })`
  display: flex;
  flex-direction: column;
  gap: ${cardInset}px;
  width: 100%;
  margin-top: 4px;
  padding: ${cardInset}px;
  overflow: hidden;
  border: 1px solid var(--border);
  background: ${raised("--card-bg")};
  ${smoothCorners(`${cardRadius}px`)}
`;

/** A border made of padding, so that it keeps its width along the smooth corners. */
const frame = css`
  padding: ${frameWidth}px;
  background: var(--border);
  ${smoothCorners(`${frameRadius}px`)}
`;

const framed = css`
  overflow: hidden;
  ${smoothCorners(`${frameRadius - frameWidth}px`)}
`;

export const CardMediaFrame = styled.div<{ $isClickable?: boolean }>`
  height: ${cardMediaHeight}px;
  ${frame}
  ${({ $isClickable }) => $isClickable && clickablePosterStyle}
`;

export const CardMediaInner = styled.div`
  height: 100%;
  background: var(--bg-primary);
  ${framed}
`;

export const CardMediaImage = styled.img<{ $isVisible?: boolean }>`
  display: block;
  width: 100%;
  height: 100%;
  object-fit: cover;
  object-position: center;
  ${({ $isVisible = true }) => ($isVisible ? cardRiseIn : "opacity: 0;")}
`;

export const CardInsetFrame = styled.div`
  ${frame}
`;

export const CardInsetBody = styled.div`
  padding: 12px;
  background: ${raised("--card-bg")};
  ${framed}
`;

export const CardHeaderRow = styled.div`
  display: flex;
  align-items: flex-start;
  gap: 10px;
  color: var(--text-secondary);
`;

export const CardIconSlot = styled.div`
  display: flex;
  flex: none;
  align-items: center;
  justify-content: center;
  height: 21px;
`;

export const CardTextColumn = styled.div`
  display: flex;
  flex: 1;
  flex-direction: column;
  gap: 4px;
  min-width: 0;
`;

const cardText = css`
  font-size: 14px;
  line-height: 150%;
  unicode-bidi: plaintext;
  overflow-wrap: anywhere;
  ${selectableTextStyle}
`;

export const CardTitle = styled.div.attrs<Marked>({ "data-selectable": true })`
  color: var(--text-primary);
  font-weight: 600;
  ${cardText}
`;

export const CardDescription = styled.div.attrs<Marked>({ "data-selectable": true })`
  color: var(--text-secondary);
  ${cardText}
`;

export const CardDescriptionClamped = styled(CardDescription)`
  display: -webkit-box;
  overflow: hidden;
  color: var(--text-primary);
  -webkit-box-orient: vertical;
  -webkit-line-clamp: 3;
`;

export const CardCentredRow = styled.div`
  display: flex;
  align-items: center;
`;

export const CardTightRow = styled(CardCentredRow)`
  gap: 6px;
`;

export const CardSpreadRow = styled(CardCentredRow)`
  justify-content: space-between;
`;
