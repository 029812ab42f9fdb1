/*
 * Draws the strips that stand in a transcript where turns or steps are not loaded: a spinner while
 * they come, or a message with a retry button when loading has failed. The strips hold no state;
 * they read the thread's display and history stores, and a retry calls back into the same store.
 * The strip at the top also shows a label when nothing is loading, while the one for older steps
 * then draws nothing.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import type { ThreadDisplay } from "#shared/runtime/conversation/thread/display/thread-display.ts";
import type { HistoryGap } from "#shared/runtime/conversation/thread/history/thread-history.ts";
import type { Thread } from "#shared/runtime/conversation/thread/thread.ts";
import { Spinner } from "../../components/spinner/spinner.tsx";
import { oneLine } from "../../components/tokens/one-line.ts";
import { ErrorWithRetry } from "../../transcript/index.ts";

/**
 * One height for spinner, error and label, so that the rows below do not move when one takes the
 * place of another. The demo frame prints the same number.
 */
const stripHeightPx = 48;

const Strip = styled.div`
  position: relative;
  display: flex;
  align-items: center;
  justify-content: center;
  height: ${stripHeightPx}px;
`;

const Label = styled.span`
  color: var(--text-muted);
  font-size: 13px;
  ${oneLine}
`;

/**
 * Laid over the strip, so it takes no room of its own, and it lets clicks through to the retry
 * button beneath.
 */
const DemoFrame = styled.div`
  position: absolute;
  inset: 0;
  padding: 2px 4px;
  border: 1px dashed var(--accent);
  color: var(--accent);
  font-size: 10px;
  pointer-events: none;
`;

interface StripProps {
  display: ThreadDisplay;
}

/** Above the first row: how older turns are coming along, or when the conversation began. */
export const OlderTurnsStrip = observer(function OlderTurnsStrip({ display }: StripProps) {
  // Failure is tested before loading, so the retry shows even if both flags are set. The boundary
  // label is left for when neither is. The demo frame is independent of the three and can lie over
  // each of them.
  const { olderLoadFailed, loadingOlder, paginationDemoRootLabel: demoLabel } = display;
  return (
    <Strip>
      {olderLoadFailed ? (
        <Retry
          text={display.contentLoad.olderLoadFailedText}
          onRetry={() => void display.retryOlderLoad()}
        />
      ) : loadingOlder ? (
        <Spinner size={18} />
      ) : (
        <Label>{display.conversationBoundaryLabel}</Label>
      )}
      {demoLabel && <DemoFrame>{`${demoLabel} · ${stripHeightPx}px reserved`}</DemoFrame>}
    </Strip>
  );
});

/** Between two turns, while those between them are on their way or have failed to come. */
export const MissingTurnsStrip = observer(function MissingTurnsStrip(props: {
  thread: Thread;
  gap: HistoryGap;
}) {
  const { thread, gap } = props;
  // Any status but "error" draws the spinner. The error text is the one the top strip uses, but
  // the retry goes to this gap alone.
  const { contentLoad } = thread.display;
  return (
    <Strip>
      {thread.history.gapStatus(gap) === "error" ? (
        <Retry
          text={contentLoad.olderLoadFailedText}
          onRetry={() => void thread.history.retryGap(gap)}
        />
      ) : (
        <Spinner size={18} />
      )}
    </Strip>
  );
});

/** Above the steps of a reply, while older ones are on their way or have failed to come. */
export const OlderStepsStrip = observer(function OlderStepsStrip({ display }: StripProps) {
  const { activityLoading, activityLoadFailed } = display;
  // Unlike the other two strips, this one keeps no space when idle, so the rows below it move by
  // its height when it comes or goes.
  if (!activityLoading && !activityLoadFailed) return null;
  return (
    <Strip>
      {activityLoadFailed ? (
        <Retry text={t`Couldn't load earlier work`} onRetry={() => display.retryActivityLoad()} />
      ) : (
        <Spinner size={18} />
      )}
    </Strip>
  );
});

/**
 * Keeps the wording of the button and its hint the same for all three strips, which supply just
 * the text and the action.
 */
function Retry(props: { text: string; onRetry(): void }) {
  return <ErrorWithRetry compact retryLabel={t`Retry`} retryHint={t`Click to retry`} {...props} />;
}
