/*
 * Draws what a thread's tab holds: a hint while no thread is chosen, otherwise the transcript, the
 * composer and the dialogs of that thread. The conversation creates the ref to the message box and
 * the handlers for edits and file links, and hands them down, so that the drop zone, the
 * transcript and the dock work on the same thread. What is visible follows the thread's content
 * load state: the surface fades in, and the dock is mounted only when the composer is ready.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { useCallback, useRef } from "react";
import styled from "styled-components";
import type { ThreadTab } from "#shared/runtime/conversation/thread/tab/thread-tab.ts";
import type { Thread } from "#shared/runtime/conversation/thread/thread.ts";
import { fetchCommandCode } from "#shared/runtime/ground/page/fetch-code.ts";
import type { OpenOptions } from "#shared/runtime/workspace/panes/open-defaults.ts";
import { NamedFileOpener } from "../../components/links/link-context.ts";
import { bodyLineHeight, fontSizes, spacing } from "../../components/tokens/sizes.ts";
import { addComposerFiles } from "../../composer/attachments/add-composer-files.ts";
import { ComposerDropZone } from "../../composer/attachments/composer-drop-zone.tsx";
import type { ChatInputHandle } from "../../composer/chat-input.tsx";
import { insertDriveMentions } from "../../composer/insert-drive-mentions.ts";
import { IdleDeveloperAids } from "../dev-tools/idle-developer-aids.tsx";
import { AnswerNews } from "./answer-news.tsx";
import { ComposerDock } from "./composer-dock.tsx";
import { ContentLoadStatus, Fading, ProgressPill } from "./load-states.tsx";
import { ThreadDialogs } from "./thread-dialogs.tsx";
import { ThreadTranscript } from "./thread-transcript.tsx";
import { usePaneKeys } from "./use-pane-keys.ts";

const Column = styled.section`
  position: relative;
  flex: 1;
  min-height: 0;
  font-size: ${fontSizes.body}px;
  line-height: ${bodyLineHeight};
`;

const NoThread = styled.div`
  display: grid;
  flex: 1;
  place-content: center;
  gap: ${spacing.lg}px;
  color: var(--text-muted);
  text-align: center;

  span {
    font-size: 48px;
    opacity: 0.5;
  }
`;

/** The view of a thread's tab. It stays while other tabs are shown. */
export const ThreadPane = observer(function ThreadPane({ tab }: { tab: ThreadTab }) {
  const { content, threadId } = tab;
  // The key mounts a new conversation when the tab moves to another thread, so no ref or local
  // state passes from one thread to the next. A tab that has an id but no content yet draws
  // nothing, rather than the hint to select a thread.
  if (threadId) return content && <Conversation key={threadId} tab={tab} thread={content} />;
  return (
    <NoThread>
      <span aria-hidden>💬</span>
      {t`Select a thread to start chatting`}
    </NoThread>
  );
});

const Conversation = observer(function Conversation(props: { tab: ThreadTab; thread: Thread }) {
  const { tab, thread } = props;
  const { composer, display, runtime } = thread;
  const { contentLoad } = display;
  // Shared by the dock, which gets it for the message box, and the drop zone, which inserts
  // mentions through it. It is null until the box is mounted, so whatever uses it must allow for
  // that.
  const chatInput = useRef<ChatInputHandle>(null);
  usePaneKeys(thread);

  // Keeps its identity as long as the thread stays the same. The transcript builds its row
  // renderer from this function, so a new one at each redraw would give every row a new renderer
  // too.
  const onSubmitEdit = useCallback(
    (messageId: string) => {
      // Following is let go before the edit is finished, not after it, so it is already off while
      // the edit is being sent.
      thread.display.scroll.unpinFollow();
      // The edit itself shows what went wrong.
      thread.composer.finishEdit(messageId).catch(() => {});
    },
    [thread],
  );

  const openFile = useCallback(
    async (path: string, options: OpenOptions = {}, messageId?: string) => {
      // The code that opens files is fetched at the first use of a link. If the fetch yields
      // nothing, the optional call below does nothing.
      const load = () => import("#shared/runtime/conversation/links/open-named-file.ts");
      const code = await fetchCommandCode(thread.runtime, load);
      await code?.openNamedFile(thread, path, options, messageId);
    },
    [thread],
  );

  const onError = (message: string) => void runtime.toast.error(message);
  return (
    <ComposerDropZone
      disabled={composer.editingMessageId !== null || thread.channel.isChannel}
      onFilesDropped={(files) => void addComposerFiles(composer.input, files, { onError })}
      onDriveItemsDropped={(keys) => insertDriveMentions(chatInput.current, keys)}
      onError={onError}
    >
      <Column aria-label={tab.title} data-allow-shell-tab-focus="true">
        <Fading $isVisible={contentLoad.threadSurfaceVisible}>
          <NamedFileOpener value={openFile}>
            <ThreadTranscript {...{ tab, thread, onSubmitEdit }} />
          </NamedFileOpener>
          <ProgressPill thread={thread} />
          <AnswerNews thread={thread} />
          {contentLoad.composerReady && (
            <ComposerDock {...{ tab, thread, chatInput, onSubmitEdit }} />
          )}
        </Fading>
        <ContentLoadStatus contentLoad={contentLoad} />
        <ThreadDialogs thread={thread} />
        <IdleDeveloperAids thread={thread} />
      </Column>
    </ComposerDropZone>
  );
});
