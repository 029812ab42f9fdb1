/*
 * Draws the rest of an inline completion over the address field, as a layer that takes no presses
 * and is hidden from screen readers.
 */
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import type { BrowserTab } from "#shared/runtime/browser/tab/browser-tab.ts";

/**
 * `pre` keeps runs of spaces at their width, so that the tail doesn't slip to the left.
 */
const Line = styled.div`
  position: absolute;
  inset: 0;
  display: flex;
  align-items: center;
  white-space: pre;
  pointer-events: none;
`;

/**
 * Hidden by `visibility` and not by `display`, since the text must still take up its width.
 */
const Typed = styled.span`
  flex: none;
  visibility: hidden;
`;

const Tail = styled.span`
  flex: none;
  border-radius: 2px;
  background: var(--omnibox-ghost-wash);
  color: var(--text-secondary);
`;

/** Follows the typed text, which it holds unseen so that it begins where that ends. */
export const GreyCompletion = observer(function GreyCompletion({ tab }: { tab: BrowserTab }) {
  const parts = tab.inlineGhostParts;
  if (!parts) return null;
  return (
    <Line aria-hidden data-grey-completion>
      <Typed>{tab.addressText}</Typed>
      <Tail>{parts.completion}</Tail>
    </Line>
  );
});
