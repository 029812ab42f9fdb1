/*
 * Draws the overlays of one thread: a file preview, the question asked before an edited message is
 * sent again, and the question that undo raises. Each is drawn while its state in the thread's
 * stores is set, and the three are tested independently. The component keeps no state of its own:
 * every answer goes back to the stores, and the observer redraws when they change.
 */
import { observer } from "mobx-react-lite";
import type { Thread } from "#shared/runtime/conversation/thread/thread.ts";
import { onDemand } from "../../components/on-demand.tsx";
import { ConfirmPrompt } from "../../components/overlay/confirm-prompt.tsx";

/**
 * The dynamic import keeps the lightbox out of this module's static imports, so its code is
 * fetched separately.
 */
const FileContentLightbox = onDemand(
  async () => (await import("../../files/file-content-lightbox.tsx")).FileContentLightbox,
);

/** A file shown over the thread, and the questions before changed files are passed over or overwritten. */
export const ThreadDialogs = observer(function ThreadDialogs({ thread }: { thread: Thread }) {
  const { composer, display } = thread;
  const { undo } = thread.operations;
  // With changed files there are three answers: cancel, keep, and revert on the confirm button.
  // Without them the secondary button is left out and confirming resolves as "keep", since there
  // is nothing to revert. A prompt that discards others puts the focus on cancel.
  const prompt = composer.editResendPrompt;
  return (
    <>
      {display.previewContent && (
        <FileContentLightbox
          content={display.previewContent}
          onClose={() => display.closePreviewContent()}
        />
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
