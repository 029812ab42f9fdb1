import { observer } from "mobx-react-lite";
import type { Thread } from "#shared/runtime/thread/thread.ts";
import { ConfirmPrompt } from "../../components/overlay/confirm-prompt.tsx";
import { ImageLightboxModal } from "../../transcript/index.ts";

/** A picture shown large, and the questions before changed files are passed over or overwritten. */
export const ThreadDialogs = observer(function ThreadDialogs({ thread }: { thread: Thread }) {
  const { composer, display } = thread;
  const { undo } = thread.operations;
  const pictureUrl = display.previewContent?.text;
  const prompt = composer.editResendPrompt;
  return (
    <>
      {pictureUrl && (
        <ImageLightboxModal src={pictureUrl} onClose={() => display.closePreviewContent()} />
      )}
      {prompt && (
        <ConfirmPrompt
          // A second question of its own: the Enter that has answered the first one must not answer it.
          key={String(prompt.discardsOthers)}
          danger={prompt.discardsOthers}
          autoFocus={prompt.discardsOthers ? "cancel" : undefined}
          title={prompt.title}
          description={prompt.description}
          cancelLabel={prompt.cancelLabel}
          secondaryLabel={prompt.hasChanges ? prompt.keepLabel : undefined}
          confirmLabel={prompt.hasChanges ? prompt.revertLabel : prompt.submitLabel}
          loading={prompt.busy}
          onCancel={() => void composer.resolveEditResend("cancel")}
          onSecondary={() => void composer.resolveEditResend("keep")}
          onConfirm={() => void composer.resolveEditResend(prompt.hasChanges ? "revert" : "keep")}
        />
      )}
      {undo.question && (
        <ConfirmPrompt
          {...undo.question}
          danger
          onCancel={() => undo.dismiss()}
          onConfirm={() => undo.confirm()}
        />
      )}
    </>
  );
});
