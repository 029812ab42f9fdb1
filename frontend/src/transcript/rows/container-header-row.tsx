/*
 * Draws the header row of an activity container and decides what pressing it does. The row keeps
 * no open state of its own: it shows `header.expanded` and reports the press to its caller, which
 * can pass it to `toggleContainer` to change the display.
 */
import styled from "styled-components";
import type { ActivityHeader } from "#shared/runtime/conversation/thread/display/blocks/render-block.ts";
import type { ThreadDisplay } from "#shared/runtime/conversation/thread/display/thread-display.ts";
import { ActivityRow } from "../activity/activity-row.tsx";

const Block = styled.div`
  width: 100%;
  pointer-events: auto;
`;

interface ContainerHeaderRowProps {
  header: ActivityHeader;
  messageId: string;
  onToggleExpand(): void;
}

/** "Worked for 12s", or the summary of a run. What it holds follows in rows of their own. */
export function ContainerHeaderRow({ header, messageId, onToggleExpand }: ContainerHeaderRowProps) {
  // The wording follows `streaming`, while the row's streaming look follows `shimmer`, so the two
  // may change at different times.
  return (
    <Block data-ambient-hit="" data-testid={`thread-activity-${header.containerType}-${messageId}`}>
      <ActivityRow
        title={header.streaming ? header.streamingLabel : header.label}
        isStreaming={header.shimmer}
        expandable
        expanded={header.expanded}
        autoExpandOnStream={false}
        groupBody
        onClick={onToggleExpand}
      />
    </Block>
  );
}

/** Opening a turn also loads its older steps. */
export function toggleContainer(display: ThreadDisplay, header: ActivityHeader, messageId: string) {
  // `expanded` is the state before the press, so true means collapse. A run is addressed by its
  // own key, but any other container by the id of its message.
  const { containerType, key, expanded } = header;
  if (containerType === "run") display.blocks.toggleActivityContainer(key, expanded);
  else if (expanded) display.collapseActivity(messageId);
  else display.expandActivity(messageId);
}
