import type { AppRuntime } from "../../app-runtime.ts";
import { ThreadDrafts } from "../../conversation/thread/tab/thread-drafts.ts";

/** Under which the text of a conversation that has not begun is kept, for the open space. */
export function draftNameIn({ space }: AppRuntime): string {
  return `new:${space.currentSpaceId}`;
}

/** Under which the user's text is kept that was meant for a space they have lost, until another one opens. */
export const homelessDraftName = "new:homeless";

/** Whether the user has written for a new conversation, and has gone to another before it was sent. */
export function hasLeftDraft(runtime: AppRuntime): boolean {
  if (runtime.panes.chat.draft) return false;
  const name = draftNameIn(runtime);
  return new ThreadDrafts(runtime).threadIds().some((id) => id.split("/")[0] === name);
}
