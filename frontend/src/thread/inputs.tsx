/*
 * Draws the two boxes of a thread, one for the next message and one for a message being edited,
 * around the same ChatInput. Text and state live in ComposerInput stores and the thread's
 * composer, so the components keep none of their own and redraw as those stores change. In each
 * box the editor's submit and the form's submit run one local send function, which hands over to
 * the composer. The edit box also shows the input's error and the question the composer asks about
 * a resend.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import type { ReactNode } from "react";
import type { ComposerInput } from "#shared/runtime/composer/composer-input.ts";
import type { Thread } from "#shared/runtime/thread/thread.ts";
import { Button } from "../components/button/button.tsx";
import { ComposerActionButtons } from "../composer/actions/composer-action-buttons.tsx";
import { ChatInput } from "../composer/chat-input.tsx";
import { Box, ErrorNote, Line, Note, Stack } from "./parts.ts";

export const MainInput = observer(function MainInput({ thread }: { thread: Thread }) {
  const { composer, display, stream } = thread;
  const { input } = composer;
  const { isGenerating, turn } = display.turnStatus;
  // What this box sent during an edit would replace the edited message and all after it.
  const isBlocked = composer.sendBlocked || composer.editingMessageId !== null;
  // The editor and the form call this directly, past the disabled state of the buttons, so the
  // guard has to stand here too. With text in the box and an edit open, isBlocked is true and
  // nothing is sent.
  const send = () => !isBlocked && input.hasContent && void composer.submitComposer();
  return (
    <Form onSubmit={send}>
      {turn.state === "reconnecting" && <Note role="status">{t`Reconnecting`}</Note>}
      {composer.editingMessageId && <Note>{t`Send or cancel your edit first.`}</Note>}
      <ChatInput
        store={input}
        onSubmit={send}
        autoFocus
        placeholder={input.inputPlaceholder}
        onImageClick={(url) => display.openPreviewUrl(url)}
        actions={
          <ComposerActionButtons
            ownerId={thread.threadId}
            input={input}
            hasContent={input.hasContent}
            getTranscriptionPrompt={() => display.messageMeta.transcriptionPrompt(input.text)}
            isStreaming={isGenerating}
            onStopStreaming={() => stream.cancel()}
            disabled={isBlocked}
          />
        }
      />
    </Form>
  );
});

interface EditInputProps {
  thread: Thread;
  messageId: string;
  input: ComposerInput;
}

export const EditInput = observer(function EditInput({ thread, messageId, input }: EditInputProps) {
  const { composer } = thread;
  // Held by the composer, not by this message's input. Each choice below also names its label, so
  // "keep" reads keepLabel, and a new choice needs such a field on the prompt.
  const prompt = composer.editResendPrompt;
  const send = () => void composer.requestEditSubmit(messageId);
  return (
    <Form onSubmit={send}>
      <ChatInput
        store={input}
        label={t`Edit message`}
        onSubmit={send}
        onCancelMode={() => composer.cancelEditMessage(messageId)}
        autoFocus
        editorMaxHeight={480}
        actions={
          <ComposerActionButtons
            ownerId={`${messageId}:edit`}
            input={input}
            hasContent={input.hasContent}
            isEditMode
          />
        }
      />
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
    </Form>
  );
});

function Form({ onSubmit, children }: { onSubmit(): void; children: ReactNode }) {
  return (
    <Stack
      as="form"
      onSubmit={(event) => {
        // Comes first, so that the browser does not load the page anew even when onSubmit sends
        // nothing or throws.
        event.preventDefault();
        onSubmit();
      }}
    >
      {children}
    </Stack>
  );
}
