/*
 * Builds what a row shows for a call that starts a thread, by joining the call with the thread it
 * started. The thread is found through the id in the call's meta; its status then drives the state
 * text and the shimmer along with the call's own. Until the thread is in the list, the input of
 * the call supplies the name.
 */
import { t } from "@lingui/core/macro";
import { textOf } from "../json.ts";
import {
  isRunningToolCall,
  type ToolCallSegment,
} from "../runtime/conversation/thread/records/segments.ts";
import {
  type PlanChecklistItem,
  planChecklistItems,
} from "../runtime/files/open-file/plans/plan-checklist.ts";
import { isTurnOpen, type ThreadStatus } from "../types/chat.ts";
import { callStateOf } from "./call-state.ts";
import { labelText, withEllipsis } from "./label-text.ts";
import { normalizeToolInput } from "./tool-input.ts";

export interface ChildThread {
  id: string;
  title: string | null;
  status: ThreadStatus;
  created_at: number;
  task_plan: string | null;
  agent_name: string | null;
}

export interface ChildThreadDisplay {
  isRunning: boolean;
  isError: boolean;
  isClickable: boolean;
  title: string;
  subtitle: string;
  threadName: string;
  planItems: PlanChecklistItem[];
  targetThreadId?: string;
  showShimmer: boolean;
}

const instructionsChars = 60;

/** The call that starts a thread ends at once; its row goes on with that thread. */
export function childThreadDisplay(
  call: ToolCallSegment,
  childThreads: readonly ChildThread[],
): ChildThreadDisplay {
  // An empty id becomes undefined, which matches no thread and leaves the row unclickable.
  const targetThreadId = textOf(call.meta?.childThreadId) || undefined;
  const child = childThreads.find(({ id }) => id === targetThreadId);
  const isWaiting = child?.status === "waiting" || child?.status === "awaiting_action";
  const isRunning = isRunningToolCall(call) || isTurnOpen(child?.status);
  const { title, instructions } = normalizeToolInput(call.input);
  // The thread's own title comes first, then the title asked for, then the first 60 characters of
  // the instructions.
  const threadName =
    child?.title ||
    labelText(title) ||
    withEllipsis(labelText(instructions), instructionsChars) ||
    t`Thread`;
  const agent = child?.agent_name;
  const isError = call.status === "error" || child?.status === "error";
  const [running, done] = agent ? [t`Working`, t`Done`] : [t`Running task`, t`Ran task`];
  // The past form needs a finished call and no error on either side. If the call succeeded but its
  // thread failed, the row reads "Run task", with or without an agent.
  const ended = callStateOf(call) === "done" && !isError ? done : t`Run task`;
  // Waiting is tested first, so it shows even where the thread also counts as running.
  const state = isWaiting ? t`Waiting` : isRunning ? running : ended;
  return {
    isRunning,
    isError,
    isClickable: targetThreadId !== undefined,
    title: agent ? `${agent} · ${state}` : state,
    subtitle: agent ? threadName : `"${threadName}"`,
    threadName,
    planItems: planChecklistItems(child?.task_plan ?? ""),
    targetThreadId,
    showShimmer: isRunning,
  };
}
