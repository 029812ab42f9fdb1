/*
 * Offers one button for dictation in three states: recording, transcribing and idle. The state is
 * read from the shared runtime.audio by ownerId, so it follows the recording itself and not the
 * clicks here. While mounted, the component registers where transcripts for that owner go. It also
 * ends the recording when the button leaves the view.
 */
import { t } from "@lingui/core/macro";
import { MicrophoneIcon } from "@phosphor-icons/react/Microphone";
import { StopIcon } from "@phosphor-icons/react/Stop";
import { observer } from "mobx-react-lite";
import { use, useEffect, useEffectEvent } from "react";
import styled from "styled-components";
import type { TranscriptTarget } from "#shared/runtime/conversation/dictation/utterances.ts";
import { IsCovered } from "../../components/is-covered.ts";
import { Spinner } from "../../components/spinner/spinner.tsx";
import { spacing } from "../../components/tokens/sizes.ts";
import { runtime } from "../../runtime.ts";
import { LevelMeter } from "./level-meter.tsx";
import { RoundButton } from "./round-button.tsx";

/**
 * The row grows only while recording: the level meter claims no width of its own and would
 * otherwise have nowhere to draw.
 */
const Row = styled.div`
  display: flex;
  align-items: center;
  gap: ${spacing.md}px;

  &[data-recording="true"] {
    flex: 1;
  }
`;

export interface VoiceTargetProps extends Omit<TranscriptTarget, "onSubmit"> {
  /** Tells this button's recordings from those of others. */
  ownerId: string;
}

interface VoiceInputButtonProps extends VoiceTargetProps {
  /**
   * Called after the first render too, with the state at that time, and then on each change.
   */
  onRecordingChange?(isRecording: boolean): void;
  disabled?: boolean;
  /** It is the main button of its toolbar. */
  isPrimary?: boolean;
  size?: number;
  iconSize?: number;
  idleColor?: string;
  recordingVariant?: "light" | "minimal";
}

/** Starts and stops a dictation, with its level beside it. */
export const VoiceInputButton = observer(function VoiceInputButton(props: VoiceInputButtonProps) {
  const { ownerId, disabled, isPrimary, size = 32, idleColor } = props;
  // The default size of 32 gives an icon of 20.
  const { iconSize = Math.round(size * 0.625) } = props;
  const { audio, session } = runtime;
  // Recording is checked before transcribing below, so an owner for whom both hold still gets the
  // stop button.
  const isRecording = audio.isActiveRecordingOwner(ownerId);
  const isMinimal = props.recordingVariant === "minimal";
  const box = { width: size, height: size };
  useTranscriptTarget(props);

  const tellRecording = useEffectEvent((is: boolean) => props.onRecordingChange?.(is));
  // Only a change of isRecording runs this. The effect event reaches the latest callback, so a
  // parent passing a new function on each render causes no repeated report.
  useEffect(() => void tellRecording(isRecording), [isRecording]);

  return (
    <Row data-recording={isRecording}>
      {isRecording && <LevelMeter height={size} />}
      {isRecording ? (
        <RoundButton
          label={t`Stop recording`}
          look={isMinimal ? "plain" : "accent"}
          style={{ ...box, color: isMinimal ? "var(--accent)" : undefined }}
          disabled={disabled}
          onClick={() => audio.stop()}
        >
          <StopIcon weight="fill" size={size * (isMinimal ? 0.42 : 0.5)} />
        </RoundButton>
      ) : audio.isTranscribingFor(ownerId) ? (
        <RoundButton label={t`Transcribing…`} style={box} disabled>
          <Spinner size={iconSize} />
        </RoundButton>
      ) : (
        <RoundButton
          label={t`Voice input`}
          look={isPrimary ? "primary" : "plain"}
          style={{ ...box, color: isPrimary ? undefined : idleColor }}
          disabled={disabled}
          // Nobody writes down what a visitor says.
          onClick={() => session.requireAuth() && void audio.start(ownerId)}
        >
          <MicrophoneIcon weight={isPrimary ? "fill" : "regular"} size={iconSize} />
        </RoundButton>
      )}
    </Row>
  );
});

/**
 * Connects the owner's transcripts to the input for as long as the component is mounted, and stops
 * a recording whose button goes out of view.
 */
function useTranscriptTarget({ ownerId, input, ...callbacks }: VoiceTargetProps) {
  // Effect events keep the registered target current: it calls the callbacks of the latest render
  // without being registered again.
  const onTranscript = useEffectEvent((text: string) => callbacks.onTranscript?.(text));
  const getPrompt = useEffectEvent(() => callbacks.getTranscriptionPrompt?.());

  useEffect(() => {
    const target = { input, onTranscript, getTranscriptionPrompt: getPrompt };
    // What the registration returns serves as the effect's cleanup, run before registering for
    // another owner or input and on unmount.
    return runtime.audio.registerTranscriptTarget(ownerId, target);
  }, [ownerId, input]);

  // Without its button in view nobody could end the recording. What was said still reaches the input.
  const isCovered = use(IsCovered);
  // The work is in the cleanup, which runs when the button becomes covered, unmounts or changes
  // its owner. It still holds the old ownerId then, so it stops that owner's recording and leaves
  // those of others alone. While covered there is nothing to clean up.
  useEffect(() => {
    if (isCovered) return;
    return () => {
      if (runtime.audio.isActiveRecordingOwner(ownerId)) runtime.audio.stop();
    };
  }, [ownerId, isCovered]);
}
