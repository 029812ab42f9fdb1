import type { Thread } from "#shared/runtime/thread/thread.ts";
import { useShortcut, useShortcuts } from "../../components/shortcut/use-shortcut.ts";

/** Before "Keep all" and the cancelling of an edit, which have the same keys. */
const answerPriority = 3000;

/** Every open thread has these keys; all but the one in front decline them. */
export function usePaneKeys(thread: Thread) {
  const { composer, operations } = thread;
  useShortcuts(
    {
      "mod+Enter": () => thread.takesKeys && operations.pressRequiredActionPrimary(),
      Escape: () => thread.takesKeys && operations.pressRequiredActionDefaultNegative(),
    },
    { global: true, priority: answerPriority },
    [thread],
  );

  const cancelEdit = () =>
    thread.takesKeys && composer.isAnyEditing && composer.cancelAnyActiveMode();
  useShortcut("Escape", cancelEdit, { global: true }, [thread]);
}
