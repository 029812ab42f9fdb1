/*
 * Shows a sent message as an editable form, built from the same input and buttons as the composer.
 * The draft lives in the ComposerInput passed in, which also supplies the error line and tells the
 * buttons whether there is content. Submitting hands only the message id to the caller, while
 * cancelling goes straight to the thread's composer.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import type { SyntheticEvent } from "react";
import styled from "styled-components";
import type { ComposerInput } from "#shared/runtime/conversation/composer/composer-input.ts";
import { ComposerActionButtons } from "../../composer/actions/composer-action-buttons.tsx";
import { ChatInput } from "../../composer/chat-input.tsx";
import { SendStatusLine } from "../../transcript/index.ts";
import type { FrameProps } from "./frame-props.ts";

const editorMaxHeight = 480;

const Form = styled.form`
  width: 100%;
`;

interface MessageEditFormProps extends Pick<FrameProps, "store" | "onSubmitEdit"> {
  messageId: string;
  /**
   * Owned by the caller; this form keeps no copy of the text, so a remount shows the same draft.
   */
  input: ComposerInput;
  autoFocus: boolean;
}

export const MessageEditForm = observer(function MessageEditForm(props: MessageEditFormProps) {
  const { store, messageId, input, autoFocus, onSubmitEdit } = props;
  // Serves both ways of submitting. A form event must have its default prevented or the browser
  // would navigate; the chat input's own submit passes no event, hence the optional parameter.
  const submit = (event?: SyntheticEvent) => {
    event?.preventDefault();
    onSubmitEdit(messageId);
  };
  return (
    <Form onSubmit={submit}>
      <ChatInput
        editorMaxHeight={editorMaxHeight}
        autoFocus={() => autoFocus}
        store={input}
        label={t`Edit message`}
        onSubmit={() => submit()}
        onFileClick={(file) => store.display.openPendingFile(file)}
        onCancelMode={() => store.composer.cancelEditMessage(messageId)}
        actions={
          <ComposerActionButtons
            ownerId={`${messageId}:edit`}
            input={input}
            hasContent={input.hasContent}
            isEditMode
          />
        }
      />
      {input.error && (
        <SendStatusLine role="alert" $isFailed>
          {input.error}
        </SendStatusLine>
      )}
    </Form>
  );
});
