/*
 * Draws the two cards with which a thread turns to the user: a pending request of the agent and
 * the error of a failed turn. Both read their state from the thread and draw nothing without it.
 * Clicks go back into the thread's own objects, and the cards change or vanish when that state
 * does.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import type { BannerHandler } from "#shared/runtime/thread/display/error-texts.ts";
import {
  buttonsOf,
  defaultNegativeButtonFor,
} from "#shared/runtime/thread/operations/required-action.ts";
import type { Thread } from "#shared/runtime/thread/thread.ts";
import { Button, PlainButton, PrimaryButton } from "../components/button/button.tsx";
import { Box, Line, Note } from "./parts.ts";

const ErrorBox = styled(Box)`
  border-color: var(--error);
`;

/** What the agent asks, with a button for each answer. */
export const ApprovalCard = observer(function ApprovalCard({ thread }: { thread: Thread }) {
  const { operations } = thread;
  const asked = operations.requiredAction;
  if (!asked) return null;
  return (
    <Box role="group" aria-label={asked.title}>
      <strong>{asked.title}</strong>
      {asked.description && <Note>{asked.description}</Note>}
      <Line>
        {buttonsOf(asked).map(({ id, label, input, variant }) => {
          // Just the "primary" variant stands out; any other gets the ordinary button.
          const Answer = variant === "primary" ? PrimaryButton : Button;
          // Asked per button, so one answer can be closed while another stays open; the reason
          // becomes its tooltip.
          const { enabled, reason } = operations.requiredActionButtonGate(id);
          // Sends the `toolCallId` of the request that was drawn, which ties the answer to what
          // the user saw.
          const answer = () => operations.respondToRequiredAction(id, input, asked.toolCallId);
          return (
            <Answer key={id} disabled={!enabled} title={reason} onClick={answer}>
              {label}
            </Answer>
          );
        })}
        <PlainButton onClick={() => operations.pressRequiredActionDefaultNegative()}>
          {defaultNegativeButtonFor(asked).label}
        </PlainButton>
      </Line>
    </Box>
  );
});

export const TurnBanner = observer(function TurnBanner({ thread }: { thread: Thread }) {
  const { turnStatus } = thread.display;
  const banner = turnStatus.errorBanner;
  if (!banner) return null;
  // The banner names its handlers as strings. Typed as a `Record` over `BannerHandler`, the table
  // won't compile when an entry is absent, so the lookup below finds a function for each name.
  const handlers: Record<BannerHandler, () => unknown> = {
    retry: () => turnStatus.retryBanner(),
    continue: () => turnStatus.continueErroredTurn(),
    "sign-in": () => thread.runtime.session.requireAuth(),
  };
  // Comes from the session's error and not from the banner, and may be absent. "Request failed"
  // with the code "timeout" reads "Request failed (timeout)"; without a code the message stands
  // alone.
  const code = thread.stream.session.generationError?.code;
  return (
    <ErrorBox role="alert">
      <strong>{banner.title}</strong>
      <Note>{code ? `${banner.message} (${code})` : banner.message}</Note>
      <Line>
        {banner.actions.map(({ label, handler }) => (
          <PrimaryButton key={handler} onClick={handlers[handler]}>
            {label}
          </PrimaryButton>
        ))}
        <PlainButton onClick={() => turnStatus.dismissBanner()}>{t`Dismiss`}</PlainButton>
      </Line>
    </ErrorBox>
  );
});
