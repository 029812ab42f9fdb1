/*
 * Draws the buttons that chooseActions picks from the composer's state, the stream and the
 * dictation. Voice and stop act through their own handlers, while the other actions share one
 * submit button that differs only by its entry in a table. What a submit does is left to the
 * surrounding form.
 */
import { msg, t } from "@lingui/core/macro";
import { ArrowElbowDownLeftIcon } from "@phosphor-icons/react/ArrowElbowDownLeft";
import { ArrowUpIcon } from "@phosphor-icons/react/ArrowUp";
import { CopyIcon } from "@phosphor-icons/react/Copy";
import { StopIcon } from "@phosphor-icons/react/Stop";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import styled from "styled-components";
import { translate } from "#shared/locale/i18n.ts";
import { unreadMs } from "../../components/button/use-second-click-guard.ts";
import { spacing } from "../../components/tokens/sizes.ts";
import { runtime } from "../../runtime.ts";
import { type ActionState, chooseActions, type SubmitAction } from "./action-choice.ts";
import { RoundButton } from "./round-button.tsx";
import { VoiceInputButton, type VoiceTargetProps } from "./voice-input-button.tsx";

const Row = styled.div`
  display: flex;
  flex: 1;
  align-items: center;
  justify-content: flex-end;
  gap: ${spacing.field}px;
`;

/**
 * The labels are message descriptors, translated only when a button renders, because this table is
 * built once when the module loads.
 */
const submitButtons = {
  send: { label: msg`Send`, look: "primary", Icon: ArrowUpIcon },
  save: { label: msg`Save edit`, look: "blue", Icon: ArrowElbowDownLeftIcon },
  copy: { label: msg`Copy`, look: "green", Icon: CopyIcon },
  go: { label: msg`Go`, look: "blue", Icon: ArrowUpIcon },
} as const;

interface ComposerActionButtonsProps
  extends VoiceTargetProps,
    Omit<ActionState, "canStop" | "isRecording"> {
  isStreaming?: boolean;
  /**
   * Without this handler no stop button appears, even while a turn streams.
   */
  onStopStreaming?(): void;
  /** Keeps the message from being sent or saved. */
  disabled?: boolean;
}

/** The right end of the composer's toolbar. Its submit buttons submit the form around the composer. */
export const ComposerActionButtons = observer(function ComposerActionButtons(
  props: ComposerActionButtonsProps,
) {
  const { ownerId, input, onTranscript, getTranscriptionPrompt, onStopStreaming } = props;
  // The spread brings the content and mode flags; the two after it are derived here. With text
  // typed during a stream the result is voice and send, so stopping is offered only while the
  // composer is empty.
  const actions = chooseActions({
    ...props,
    canStop: props.isStreaming && onStopStreaming !== undefined,
    isRecording: runtime.audio.isActiveRecordingOwner(ownerId),
  });
  // Keyed by action, a button stays mounted while its neighbours change: typing the first letter
  // adds "send" without remounting the voice button.
  return (
    <Row>
      {actions.map((action) =>
        action === "voice" ? (
          <VoiceInputButton
            key={action}
            {...{ ownerId, input, onTranscript, getTranscriptionPrompt }}
            isPrimary={!props.hasContent}
          />
        ) : action === "stop" ? (
          <StopButton key={action} onStop={() => onStopStreaming?.()} />
        ) : (
          <SubmitButton key={action} action={action} disabled={props.disabled} />
        ),
      )}
    </Row>
  );
});

/** It comes under the pointer that has just pressed "Send", and takes no second click of that. */
function StopButton({ onStop }: { onStop(): void }) {
  // The time is taken once per mount, so a stop button that comes back starts a new wait. It
  // shares its clock with the timeStamp of events, and a click at exactly shownAt + unreadMs is
  // still dropped.
  const [shownAt] = useState(() => performance.now());
  return (
    <RoundButton
      label={t`Stop generating`}
      look="primary"
      onClick={({ timeStamp }) => timeStamp - shownAt > unreadMs && onStop()}
    >
      <StopIcon weight="fill" size={14} />
    </RoundButton>
  );
}

/**
 * Being disabled holds back only "send" and "save"; "copy" and "go" stay usable.
 */
function SubmitButton({ action, disabled }: { action: SubmitAction; disabled?: boolean }) {
  const { label, look, Icon } = submitButtons[action];
  return (
    <RoundButton
      type="submit"
      label={translate(label)}
      shortcut="enter"
      look={look}
      disabled={disabled && (action === "send" || action === "save")}
    >
      <Icon weight="bold" size={16} />
    </RoundButton>
  );
}
