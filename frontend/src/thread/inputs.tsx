import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { type KeyboardEvent, type ReactNode, useRef } from "react";
import styled from "styled-components";
import type { ComposerAttachment, ComposerInput } from "#shared/runtime/composer/composer-input.ts";
import type { ChatFileType } from "#shared/runtime/files/thread-files.ts";
import { getInlineOverlayBridge } from "#shared/runtime/overlay/inline-overlay-bridge.ts";
import { isComposingKey } from "#shared/runtime/shortcuts/shortcut-keys.ts";
import type { Thread } from "#shared/runtime/thread/thread.ts";
import { Button, PlainButton, PrimaryButton } from "../components/button/button.tsx";
import { TextArea } from "../components/field/text-input.ts";
import { runtime } from "../runtime.ts";
import { Box, ErrorNote, Line, Note, Spacer, Stack } from "./parts.ts";

const Field = styled(TextArea)`
  min-height: 60px;
  max-height: 40vh;
  field-sizing: content;
  resize: none;
`;

export const MainInput = observer(function MainInput({ thread }: { thread: Thread }) {
  const { composer, display, stream } = thread;
  const { isGenerating, turn } = display.turnStatus;
  // What this box sent during an edit would replace the edited message and all after it.
  const canSend = composer.input.hasContent && !composer.sendBlocked && !composer.editingMessageId;
  const send = () => canSend && void composer.submitComposer();
  return (
    <InputBox input={composer.input} label={t`Message`} onSubmit={send}>
      {turn.state === "reconnecting" && <Note role="status">{t`Reconnecting`}</Note>}
      {composer.editingMessageId && <Note>{t`Send or cancel your edit first.`}</Note>}
      {isGenerating && <Button onClick={() => stream.cancel()}>{t`Stop`}</Button>}
      <PrimaryButton disabled={!canSend} onClick={send}>
        {t`Send`}
      </PrimaryButton>
    </InputBox>
  );
});

interface EditInputProps {
  thread: Thread;
  messageId: string;
  input: ComposerInput;
}

export const EditInput = observer(function EditInput({ thread, messageId, input }: EditInputProps) {
  const { composer } = thread;
  const prompt = composer.editResendPrompt;
  const send = () => void composer.requestEditSubmit(messageId);
  const cancel = () => composer.cancelEditMessage(messageId);
  return (
    <Stack>
      <InputBox input={input} label={t`Edit message`} onSubmit={send} onCancel={cancel}>
        <PlainButton onClick={cancel}>{t`Cancel`}</PlainButton>
        <PrimaryButton disabled={!input.hasContent} onClick={send}>{t`Send`}</PrimaryButton>
      </InputBox>
      {input.error && <ErrorNote role="alert">{input.error}</ErrorNote>}
      {prompt && (
        <Box role="group" aria-label={prompt.title}>
          <strong>{prompt.title}</strong>
          <Note>{prompt.description}</Note>
          <Line>
            {(["cancel", "keep", "revert"] as const).map((choice) => (
              <Button
                key={choice}
                disabled={prompt.busy}
                onClick={() => composer.resolveEditResend(choice)}
              >
                {prompt[`${choice}Label`]}
              </Button>
            ))}
          </Line>
        </Box>
      )}
    </Stack>
  );
});

interface InputBoxProps {
  input: ComposerInput;
  label: string;
  onSubmit(): void;
  onCancel?(): void;
  /** The buttons at the right. */
  children: ReactNode;
}

const InputBox = observer(function InputBox(props: InputBoxProps) {
  const { input, label, onSubmit, onCancel, children } = props;
  const picker = useRef<HTMLInputElement>(null);
  const onKeyDown = (event: KeyboardEvent) => {
    if (isComposingKey(event.nativeEvent)) return;
    if (event.key === "Escape") onCancel?.();
    if (event.key !== "Enter" || event.shiftKey) return;
    event.preventDefault();
    onSubmit();
  };
  return (
    <Stack>
      <Field
        ref={focusUnlessBusy}
        aria-label={label}
        placeholder={input.inputPlaceholder}
        value={input.text}
        onChange={({ target }) => input.setText(target.value)}
        onKeyDown={onKeyDown}
      />
      <Line>
        <input
          ref={picker}
          type="file"
          multiple
          hidden
          onChange={({ target }) => {
            for (const file of target.files ?? []) input.addFile(toAttachment(file));
            target.value = "";
          }}
        />
        <PlainButton onClick={() => picker.current?.click()}>{t`Attach files`}</PlainButton>
        {input.pendingFiles.map(({ id, name, errorMessage }) => (
          <Button
            key={id}
            title={t`Remove`}
            subtitle={errorMessage}
            right="×"
            onClick={() => input.removeFile(id)}
          >
            {name}
          </Button>
        ))}
        <Spacer />
        {children}
      </Line>
    </Stack>
  );
});

/** A thread may appear while the user is busy elsewhere: at the start, or after a change of language. */
function focusUnlessBusy(field: HTMLTextAreaElement | null) {
  const isBusy =
    document.activeElement instanceof HTMLInputElement ||
    getInlineOverlayBridge().keyboard.hasInteractivePanel ||
    runtime.wallpaperGate.state.accountGateVisible;
  if (!isBusy) field?.focus();
}

function toAttachment(file: File): ComposerAttachment {
  const mimeType = file.type || "application/octet-stream";
  return {
    id: crypto.randomUUID(),
    name: file.name,
    mimeType,
    fileType: fileTypeOf(mimeType),
    file,
    uri: URL.createObjectURL(file),
    // Uploaded with its message, which shows what becomes of it.
    status: "pending",
    progress: 0,
  };
}

function fileTypeOf(mimeType: string): ChatFileType {
  if (mimeType === "application/pdf") return "pdf";
  const [kind] = mimeType.split("/");
  return kind === "image" || kind === "text" ? kind : "binary";
}
