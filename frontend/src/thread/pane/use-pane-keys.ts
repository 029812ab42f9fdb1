import type { Thread } from "#shared/runtime/conversation/thread/thread.ts";
import { useShortcut, useShortcuts } from "../../components/shortcut/use-shortcut.ts";

/** Before "Keep all" and the cancelling of an edit, which have the same keys. */
const answerPriority = 3000;

/** Every open thread has these keys; all but the one in front decline them. */
export function usePaneKeys(thread: Thread) {
  const { composer, operations } = thread;
  /** What is typed may be an objection to what the agent asks. */
  const mayAgree = () => thread.takesKeys && !composer.input.hasContent && !composer.isAnyEditing;
  useShortcuts(
    {
      "mod+Enter": () => mayAgree() && operations.pressRequiredActionPrimary(),
      // An open edit is closed first.
      Escape: () =>
        thread.takesKeys &&
        !composer.isAnyEditing &&
        operations.pressRequiredActionDefaultNegative(),
    },
    { global: true, priority: answerPriority },
    [thread],
  );

  const cancelEdit = () =>
    thread.takesKeys && composer.isAnyEditing && composer.cancelAnyActiveMode();
  useShortcut("Escape", cancelEdit, { global: true }, [thread]);
}
