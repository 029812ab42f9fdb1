/*
 * Tells in one line what the agent is doing, with a button to stop it. The block it is given is
 * looked up in the page's ThreadDisplay while rendering, so the observer redraws when what it read
 * there changes. A new swapKey slides the old line out, while a new text under the same key
 * changes in place. The stop button is also used by the listening meter.
 */
import { t } from "@lingui/core/macro";
import { StopIcon } from "@phosphor-icons/react/Stop";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import type { RenderBlock } from "#shared/runtime/conversation/thread/display/blocks/render-block.ts";
import { emptyStatusLabel } from "#shared/runtime/conversation/thread/display/message-chrome.ts";
import type { ThreadDisplay } from "#shared/runtime/conversation/thread/display/thread-display.ts";
import { activityKindLabel } from "#shared/tools/activity-kinds.ts";
import { SlideSwap } from "../../components/slide-swap.tsx";
import { SpinnerRing } from "../../components/spinner/spinner-ring.tsx";
import { oneLine } from "../../components/tokens/one-line.ts";
import type { AmbientPage } from "../ambient-page.ts";
import { SolidButton } from "../surface.ts";
import { usePiece } from "../window-pieces.ts";

/**
 * The row, the line and the sliding frame share this height; if they differed, the text would be
 * cut or the row would jump.
 */
const lineHeight = 28;

const Row = styled.div`
  display: flex;
  flex: none;
  gap: 10px;
  align-items: center;
  justify-content: space-between;
  min-height: ${lineHeight}px;

  &[data-below-text] {
    margin-top: 4px;
    padding-top: 10px;
    border-top: 1px solid var(--border);
  }
`;

/**
 * Without the zero minimum a long text would keep its full width and push against the stop button.
 */
const Line = styled.span`
  display: flex;
  gap: 10px;
  align-items: center;
  min-width: 0;
  font-size: 20px;
  font-weight: 500;
  line-height: ${lineHeight}px;
`;

const Text = styled.span`
  ${oneLine}
`;

interface LiveStatusRowProps {
  block: RenderBlock | null;
  /** The line slides away when this changes. */
  swapKey: string;
  isBelowText: boolean;
  page: AmbientPage;
}

export const LiveStatusRow = observer(function LiveStatusRow(props: LiveStatusRowProps) {
  const { block, swapKey, isBelowText, page } = props;
  // With no block there is no text and no spinner, but the status element stays, and so does the
  // row's height.
  const text = block && liveBlockText(page.display, block);
  return (
    <Row data-below-text={isBelowText || undefined}>
      <SlideSwap id={swapKey} height={lineHeight}>
        <Line role="status">
          {text && (
            <>
              <SpinnerRing size={15} color="currentColor" spinDurationS={0.8} />
              <Text>{text}</Text>
            </>
          )}
        </Line>
      </SlideSwap>
      {page.state.showStop && (
        <StopButton label={t`Stop`} onClick={() => page.send({ type: "cancel" })} />
      )}
    </Row>
  );
});

/** What the agent does just now, in one line. */
function liveBlockText(display: ThreadDisplay, block: RenderBlock): string {
  // The answer wherever nothing better is known: no status, no segment found, blank text or
  // another type of segment.
  const thinking = activityKindLabel("thinking", true);
  if (block.kind === "assistant-empty") {
    return emptyStatusLabel(display.turnStatus.emptyAssistantStatus) ?? thinking;
  }
  const segment = display.segmentViewFor(block.messageId, block.segmentIndex)?.segment;
  if (segment?.type === "tool_call") {
    // The badge is found by the id of the call; until there is one with a title, the tool's own
    // name stands in.
    return display.paint?.badges[segment.id]?.displayTitle ?? segment.name;
  }
  // Line breaks and runs of spaces become one space, so "Reading\n  files " reads "Reading files".
  if (segment?.type === "text") return segment.content.replace(/\s+/g, " ").trim() || thinking;
  return thinking;
}

interface StopButtonProps {
  label: string;
  onClick(): void;
}

/**
 * It has an icon and no words, so the label is what a screen reader says. The caller decides what
 * is stopped: the agent's work here, the listening in the meter.
 */
export function StopButton({ label, onClick }: StopButtonProps) {
  return (
    <SolidButton
      ref={usePiece<HTMLButtonElement>()}
      data-ambient-hit=""
      aria-label={label}
      onClick={onClick}
    >
      <StopIcon size={14} weight="fill" />
    </SolidButton>
  );
}
