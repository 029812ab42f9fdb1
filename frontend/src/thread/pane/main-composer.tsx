import { plural, t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import type { RefObject, SyntheticEvent } from "react";
import styled from "styled-components";
import type { ThreadTab } from "#shared/runtime/conversation/thread/tab/thread-tab.ts";
import type { Thread } from "#shared/runtime/conversation/thread/thread.ts";
import { hasOnlyFingers } from "#shared/runtime/ground/page/only-fingers.ts";
import { narrowed } from "#shared/runtime/ground/stores/narrowed.ts";
import { ComposerActionButtons } from "../../composer/actions/composer-action-buttons.tsx";
import { ChatInput, type ChatInputHandle } from "../../composer/chat-input.tsx";
import { SendStatusLine } from "../../transcript/index.ts";

/** Here few lines have room, and none is lost to the room below the box. */
export const lowWindow = "(max-height: 700px)";

const Form = styled.form`
  position: relative;
  flex: none;

  /* Hides the rows that pass behind the round corners of the box, and below it. */
  &::before {
    content: "";
    position: absolute;
    inset: 50% -12px calc(-1 * var(--dock-inset));
    z-index: -1;
    background: var(--bg-main);
    pointer-events: none;
  }
`;

/** In the room below the box, so that it moves nothing; above it where that is too low. */
const Note = styled(SendStatusLine)`
  position: absolute;
  inset: 100% 0 auto;
  justify-content: center;

  @media ${lowWindow} {
    inset: auto 0 100%;
    background: var(--bg-main);
  }
`;

interface MainComposerProps {
  tab: ThreadTab;
  thread: Thread;
  chatInput: RefObject<ChatInputHandle | null>;
}

/** The box for the next message. A thread of another chat app has none. */
export const MainComposer = observer(function MainComposer(props: MainComposerProps) {
  const { tab, thread, chatInput } = props;
  const { composer, display } = thread;
  const { input, isAnyEditing } = composer;
  if (thread.channel.isChannel) return null;

  const submit = async (event?: SyntheticEvent) => {
    event?.preventDefault();
    chatInput.current?.syncValue();
    if (isBlocked(thread)) return;
    // What is typed right after a press on "Send" belongs to the next message.
    chatInput.current?.focus();
    if (!(await composer.submitComposer())) return;
    display.scroll.requestPinToLatest();
    // A web address opens elsewhere, and takes the keyboard there.
    requestAnimationFrame(() => thread.takesKeys && chatInput.current?.focus());
  };

  return (
    <Form onSubmit={submit}>
      <ChatInput
        ref={chatInput}
        store={input}
        onSubmit={() => void submit()}
        autoFocus={() => thread.isShown && !composer.edits.isWritten && !hasOnlyFingers()}
        placeholder={narrowed(() => placeholderOf(tab, thread))}
        onCancelMode={isAnyEditing ? () => composer.cancelAnyActiveMode() : undefined}
        onFileClick={(file) => display.openPendingFile(file)}
        actions={<Actions thread={thread} />}
      />
      {composer.edits.isAnyTyped && input.hasContent && (
        <Note>{t`Send or cancel your edit first.`}</Note>
      )}
    </Form>
  );
});

const Actions = observer(function Actions({ thread }: { thread: Thread }) {
  const { composer, display, stream } = thread;
  const { input } = composer;
  return (
    <ComposerActionButtons
      ownerId={thread.threadId}
      input={input}
      hasContent={input.hasContent}
      getTranscriptionPrompt={() => display.messageMeta.transcriptionPrompt(input.text)}
      isStreaming={display.turnStatus.showComposerStop}
      onStopStreaming={() => void stream.cancel()}
      disabled={isBlocked(thread) || display.hasFilesUploading}
    />
  );
});

/** What this box sent during an edit would replace the edited message, the typed edit and all after it. */
function isBlocked({ composer }: Thread): boolean {
  return composer.sendBlocked || composer.edits.isAnyTyped;
}

function placeholderOf({ presentation }: ThreadTab, { composer: { input } }: Thread): string {
  if (!presentation) return input.inputPlaceholder;
  const count = input.pendingFiles.length;
  if (count === 0 || input.submitText.trim()) return presentation.composerPlaceholder;
  return plural(count, { one: "Attached # file", other: "Attached # files" });
}
