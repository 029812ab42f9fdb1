import type { Thread } from "#shared/runtime/conversation/thread/thread.ts";
import { useShortcut } from "../../components/shortcut/use-shortcut.ts";

/** Before the cancelling of an edit, which has the same key. */
const refusalPriority = 3000;

/** Every open thread has these keys; all but the one in front decline them. */
export function usePaneKeys(thread: Thread) {
  const { composer, operations } = thread;
  // An open edit is closed first.
  const refuse = () =>
    thread.takesKeys && !composer.isAnyEditing && operations.pressRequiredActionDefaultNegative();
  useShortcut("Escape", refuse, { global: true, priority: refusalPriority }, [thread]);

  const cancelEdit = () =>
    thread.takesKeys && composer.isAnyEditing && composer.cancelAnyActiveMode();
  useShortcut("Escape", cancelEdit, { global: true }, [thread]);
}
