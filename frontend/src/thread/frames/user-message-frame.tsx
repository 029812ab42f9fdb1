import { t } from "@lingui/core/macro";
import { StopIcon } from "@phosphor-icons/react/Stop";
import { observer } from "mobx-react-lite";
import type { KeyboardEvent, MouseEvent } from "react";
import styled from "styled-components";
import type { MessageRowView } from "#shared/runtime/conversation/thread/display/messages/message-row-view.ts";
import type { ChatFileRef } from "#shared/types/chat.ts";
import { MessageAttachmentChips } from "../../components/attachment/message-attachment-chips.tsx";
import { PictureGateContext } from "../../components/picture-gate.ts";
import { fontSizes } from "../../components/tokens/sizes.ts";
import { RoundButton } from "../../composer/actions/round-button.tsx";
import {
  MarkdownRenderer,
  RowPlaceholder,
  UserMessageBubble,
  UserRowShell,
} from "../../transcript/index.ts";
import type { FrameProps } from "./frame-props.ts";
import { MessageEditForm } from "./message-edit-form.tsx";
import { MessageSendStatus } from "./message-send-status.tsx";
import { type StopPlacement, useBubbleMeasures } from "./use-bubble-measures.ts";

const Sender = styled.div`
  margin: 0 0 4px 14px;
  color: var(--text-muted);
  font-size: ${fontSizes.small}px;
`;

const Bubble = styled(UserMessageBubble)`
  outline: none;

  &:focus-visible {
    border-color: var(--accent);
  }
`;

const StopPlace = styled.div<{ $placement: StopPlacement }>`
  position: absolute;
  right: 10px;
  ${({ $placement }) => ($placement === "center" ? "top: calc(50% - 16px);" : "bottom: 10px;")}
  z-index: 1;
  display: flex;
  opacity: 0;
  transition: opacity 0.15s;

  ${Bubble}:hover &,
  &:focus-within {
    opacity: 1;
  }
`;

/** What the user has asked: a bubble, or after a click on that the box that edits it. */
export const UserMessageFrame = observer(function UserMessageFrame(props: FrameProps) {
  const { block, store, tab, onSubmitEdit } = props;
  const view = tab.messageViewFor(block.messageId);
  if (!view) return <RowPlaceholder />;
  const { id, editStore, isUnseen } = view;
  const files = shownFiles(view);
  if (!view.textContent && files.length === 0) return <RowPlaceholder />;

  // Agents write in the place of users too, and so do people outside, by way of a channel.
  const isOwn = !view.message.sender_agent_id && !store.channel.isChannel;
  return (
    <PictureGateContext value={isOwn ? null : store.display.foreignPictures}>
      <UserRowShell
        $isFadedOut={view.isFadedOut}
        $isEditing={Boolean(editStore)}
        $isUnseen={isUnseen}
        data-role="user"
        data-message-id={id}
        data-unseen={isUnseen || undefined}
        data-send-status={view.sendStatus ?? undefined}
      >
        {view.message.sender_agent_id && <Sender>{view.senderAgentName ?? t`Agent`}</Sender>}
        {editStore ? (
          <MessageEditForm
            {...{ store, onSubmitEdit }}
            messageId={id}
            input={editStore}
            autoFocus={view.isEditFocused}
          />
        ) : (
          <>
            <MessageBubble {...props} view={view} files={files} />
            <MessageSendStatus view={view} onRetry={() => void store.runtime.send.retry(id)} />
          </>
        )}
      </UserRowShell>
    </PictureGateContext>
  );
});

const MessageBubble = observer(function MessageBubble(
  props: FrameProps & { view: MessageRowView; files: readonly ChatFileRef[] },
) {
  const { view, files, store, onFileClick } = props;
  const { id, textContent, showStop, canEdit } = view;
  const hasFiles = files.length > 0;
  const { bubble, text, isTruncated, stopPlacement } = useBubbleMeasures({
    content: textContent,
    hasFiles,
    showStop,
    hasMatch: view.findMatches.length > 0,
  });

  const { composer } = store;
  const edit = () => composer.startEditMessage(id, textContent, view.files);
  const read = () => {
    composer.openToRead(id, textContent, view.files);
    // The press has taken the keyboard from the box for the next message.
    composer.input.requestFocusEnd();
  };
  const editByClick = ({ currentTarget, target }: MouseEvent) => {
    // React also brings the clicks of menus and previews that a chip has opened.
    const isOwn =
      currentTarget.contains(target as Node) && !(target as Element).closest("a, button");
    if (!canEdit || !isOwn || getSelection()?.toString()) return;
    if (isTruncated) read();
    else edit();
  };
  const editByKey = (event: KeyboardEvent) => {
    if (!canEdit || event.key !== "Enter" || event.target !== event.currentTarget) return;
    event.preventDefault();
    edit();
  };

  return (
    <Bubble
      ref={bubble}
      $hasFiles={hasFiles}
      $isTruncated={isTruncated}
      $stopPlacement={stopPlacement}
      tabIndex={canEdit ? 0 : undefined}
      onClick={editByClick}
      onKeyDown={editByKey}
    >
      <MessageAttachmentChips {...{ files, onFileClick }} />
      <div ref={text} data-segment="text">
        <MarkdownRenderer content={textContent} findMatches={view.findMatches} plainText />
      </div>
      {showStop && (
        <StopPlace $placement={stopPlacement}>
          <RoundButton
            label={t`Stop generating`}
            look="primary"
            onClick={() => void store.stream.cancel()}
          >
            <StopIcon weight="fill" size={14} />
          </RoundButton>
        </StopPlace>
      )}
    </Bubble>
  );
});

/** The row of a message names its files only once they are uploaded. */
function shownFiles({ files, sendStatus, sendFiles }: MessageRowView): readonly ChatFileRef[] {
  if (!sendStatus || sendFiles.length === 0) return files;
  return sendFiles.map(({ name, fileType }) => ({ path: "", fileName: name, fileType }));
}
