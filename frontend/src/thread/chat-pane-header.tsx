/*
 * Renders the title strip of the chat column, choosing between a fixed word and the pane's own
 * title, and redraws when the observed pane state changes.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import { oneLine } from "../components/tokens/one-line.ts";
import { fontSizes, spacing, titleStripHeight } from "../components/tokens/sizes.ts";
import { runtime } from "../runtime.ts";

/**
 * The line height equals the strip's height, which centres the one line vertically.
 */
const Bar = styled.div`
  flex: none;
  padding: 0 calc(44px + var(--window-controls-right)) 0 ${spacing.xl}px;
  font-size: ${fontSizes.body}px;
  line-height: ${titleStripHeight}px;
  ${oneLine}
`;

/** Names what the chat column shows; so far in plain text. */
export const ChatPaneHeader = observer(function ChatPaneHeader() {
  const { homeOpen, headerTitle } = runtime.panes.chat;
  return <Bar data-chat-pane-header>{homeOpen ? t`Home` : headerTitle}</Bar>;
});
