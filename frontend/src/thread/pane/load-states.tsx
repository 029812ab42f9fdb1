import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import styled from "styled-components";
import type { ThreadContentLoad } from "#shared/runtime/conversation/thread/display/content-load.ts";
import type { Thread } from "#shared/runtime/conversation/thread/thread.ts";
import { LoadingDots } from "../../components/form/loading-dots.tsx";
import { SpinnerRing } from "../../components/spinner/spinner-ring.tsx";
import { StatusPill } from "../../components/status/status-pill.ts";
import { fontSizes } from "../../components/tokens/sizes.ts";
import { ErrorWithRetry } from "../../transcript/index.ts";

/** Fills the pane. While it is not visible it can still be measured, and take the keyboard. */
export const Fading = styled.div<{ $isVisible: boolean }>`
  position: absolute;
  inset: 0;
  transition: opacity 0.25s cubic-bezier(0.2, 0, 0, 1);
  ${({ $isVisible }) => !$isVisible && "opacity: 0; &, & * { pointer-events: none !important; }"}
`;

const Status = styled(Fading)`
  bottom: 80px;
  display: grid;
  place-content: center;
  color: var(--text-muted);
  text-align: center;
  pointer-events: none;

  button {
    pointer-events: auto;
  }
`;

/** A message that is on the device is there before it is worth a word. */
const shortWaitMs = 250;

interface LoadProps {
  contentLoad: ThreadContentLoad;
}

/** Says why there is no transcript yet. While it fades out it goes on saying what it said. */
export const ContentLoadStatus = observer(function ContentLoadStatus({ contentLoad }: LoadProps) {
  const state = contentLoad.contentLoadState;
  const [shown, setShown] = useState(state);
  if (state && state !== shown) setShown(state);

  return (
    <Status
      role="status"
      $isVisible={state !== null}
      inert={state === null}
      onTransitionEnd={({ target, currentTarget }) => target === currentTarget && setShown(state)}
    >
      {shown === "loading" && (
        <LoadingDots size={fontSizes.body}>{contentLoad.contentLoadLoadingText}</LoadingDots>
      )}
      {shown === "offline" && contentLoad.contentLoadOfflineText}
      {shown === "failed" && (
        <ErrorWithRetry
          text={contentLoad.contentLoadFailedText}
          retryLabel={contentLoad.contentLoadRetryLabel}
          onRetry={() => void contentLoad.retryContentLoad()}
        />
      )}
    </Status>
  );
});

/** Over a transcript that is shown: it is behind, or a message is being looked for. */
export const ProgressPill = observer(function ProgressPill({ thread }: { thread: Thread }) {
  const { contentLoad } = thread.display;
  const { isSeeking } = thread.history;
  const ring = (
    <SpinnerRing size={12} borderWidth={1.5} color="currentColor" spinDurationS={0.92} />
  );
  return (
    <>
      <StatusPill aria-live="polite" aria-hidden={isSeeking || !contentLoad.isCatchingUp}>
        {ring}
        {contentLoad.catchUpText}
      </StatusPill>
      <StatusPill
        aria-live="polite"
        aria-hidden={!isSeeking}
        style={{ transitionDelay: isSeeking ? `${shortWaitMs}ms` : undefined }}
      >
        {ring}
        {t`Looking for the message`}
      </StatusPill>
    </>
  );
});
