/*
 * Draws a feedback form whose text, sending state and mention searches go out to the opener as
 * actions and come back as props. What is typed is kept twice, as state for drawing and in a ref
 * for submitting. A mention search waits on a promise, which the effect on mentionSearchResponse
 * settles when the opener's answer arrives.
 */
import { t } from "@lingui/core/macro";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import styled from "styled-components";
import type { ReportAction, ReportView } from "#shared/types/report.ts";
import { PrimaryButton } from "../../components/button/button.tsx";
import { ModalBody, ModalHeader } from "../../components/modal/modal-header.tsx";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { spacing } from "../../components/tokens/sizes.ts";
import { RichTextInput } from "../../editor/rich-text-input.tsx";
import { useTypedText } from "../account-gate/use-typed-text.ts";
import { DialogButtons } from "../dialogs/dialog-buttons.ts";
import { MentionRequests } from "./mention-requests.ts";

const Box = styled.div`
  display: grid;
  min-height: 110px;
  padding: 10px ${spacing.lg}px;
  border: 1px solid var(--border);
  ${smoothCorners("var(--radius-lg)")}

  &:focus-within {
    border-color: var(--border-strong);
  }
`;

interface ReportIssueProps extends ReportView {
  onAction(action: ReportAction): void;
}

/** The form "Feedback and help". Its opener keeps the text, and searches for what "@" asks. */
export function ReportIssue(props: ReportIssueProps) {
  const { body, submitting, mentionSearchResponse, onAction } = props;
  const [text, setText] = useTypedText(body, (value) => onAction({ type: "set-body", value }));
  // The last letter may reach the field in the same event as Enter.
  const latestText = useRef(text);
  latestText.current = text;
  // Made once per mounted form, since the count of ids and the waiting resolver must outlive a
  // render.
  const [requests] = useState(() => new MentionRequests());

  // Ends an open search with no results at once, rather than after the timeout, and then tells the
  // opener.
  const resetMentions = () => {
    requests.settle([]);
    onAction({ type: "mention-reset" });
  };
  const onLeave = useEffectEvent(resetMentions);
  // With no dependencies this cleans up as the form goes, and the effect event still calls the
  // onAction of the last render.
  useEffect(() => () => onLeave(), []);
  // The same response handed over again does nothing, for its resolver is gone by then.
  useEffect(() => requests.take(mentionSearchResponse), [requests, mentionSearchResponse]);

  const type = (value: string) => {
    latestText.current = value;
    setText(value);
  };
  // The field submits without the button, so blank text and a second sending are stopped here too.
  // "  Hi " goes out as "Hi".
  const submit = () => {
    const message = latestText.current.trim();
    if (message && !submitting) onAction({ type: "submit", body: message });
  };

  return (
    <>
      <ModalHeader title={t`Feedback and help`} onClose={() => onAction({ type: "close" })} />
      <ModalBody>
        <Box style={{ opacity: submitting ? 0.5 : 1 }}>
          <RichTextInput
            plainText
            compact
            autoFocus={!submitting}
            disabled={submitting}
            label={t`Feedback`}
            placeholder={t`Ask anything or get help. Use @ to mention things.`}
            value={text}
            onChange={type}
            onSubmit={submit}
            mentionSearch={(query) =>
              requests.search((requestId) => onAction({ type: "mention-search", query, requestId }))
            }
            mentionReset={resetMentions}
          />
        </Box>
        <DialogButtons>
          <PrimaryButton disabled={!text.trim() || submitting} onClick={submit}>
            {submitting ? t`Sending...` : t`Send`}
          </PrimaryButton>
        </DialogButtons>
      </ModalBody>
    </>
  );
}
