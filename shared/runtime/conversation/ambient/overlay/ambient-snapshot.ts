/*
 * Turns the store's fields into the plain object that the assistant's window draws. The mode acts
 * as a filter: voice fields are filled in only while listening, the live line only during work and
 * the approval only during confirmation. The shelf is built first from the thread list and handed
 * in, and the title, the attention count and the trigger badge are derived from it.
 */
import { questionTitleOf } from "../../../../tools/tool-labels.ts";
import type {
  AmbientApproval,
  AmbientMode,
  AmbientShelfItem,
  AmbientSnapshot,
  AmbientTriggerBadge,
} from "../../../../types/ambient.ts";
import { isAtWork, isRejection } from "../../../../types/chat.ts";
import type { ThreadListItem } from "../../thread/list/thread-list-item.ts";
import { buttonsOf, DEFAULT_NEGATIVE_ELEMENT_ID } from "../../thread/operations/required-action.ts";
import type { Thread } from "../../thread/thread.ts";
import { shownThreadTitle } from "../../thread/thread-title.ts";
import { buildAmbientDisplay } from "./ambient-display.ts";
import { ambientLiveLine } from "./ambient-status-line.ts";

export interface AmbientSnapshotInput {
  mode: AmbientMode;
  composerDraft: string;
  latched: boolean;
  recording: boolean;
  transcribing: boolean;
  voiceError: string | null;
  thread: Thread | null;
  shelf: AmbientShelfItem[];
}

/** It is sent with each change, and who looks for an older one finds it in the program. */
const listedThreads = 100;

export const NEUTRAL_AMBIENT_BADGE: AmbientTriggerBadge = {
  tone: "none",
  spinning: false,
  count: 0,
};

export const ambientShowsColumn = (mode: AmbientMode) => mode !== "idle";
/**
 * The composer stays during a confirmation, so a text can be written while the question stands.
 */
export const ambientShowsComposer = (mode: AmbientMode) => mode === "text" || mode === "confirm";

/** The whole state of the assistant's window. Another process gets a copy, so it is plain data. */
export function buildAmbientSnapshot(input: AmbientSnapshotInput): AmbientSnapshot {
  const { mode, shelf } = input;
  const showColumn = ambientShowsColumn(mode);
  // Dropped while the window is closed, which spares building the display for nobody.
  const thread = showColumn ? input.thread : null;
  const isListening = mode === "listen";
  const live = mode === "work" && thread ? ambientLiveLine(thread) : null;
  const display = thread && buildAmbientDisplay(thread);
  // The shelf's title for the focused thread comes first, and the thread's own row serves when the
  // shelf has none.
  const title = shelf.find(({ focused }) => focused)?.title?.trim() || thread?.threadRow?.title;
  // Count and badge come from the whole shelf, not the shortened one. With 150 threads, the first
  // focused and the one at place 120 awaiting an answer, 101 are sent and the count is 1.
  return {
    mode,
    latched: isListening && input.latched,
    recording: isListening && input.recording,
    transcribing: isListening && input.transcribing,
    voiceError: isListening ? input.voiceError : null,
    showColumn,
    showComposer: ambientShowsComposer(mode),
    showStop: mode === "work" && Boolean(live?.liveLine || display?.tree.isStreamingTail),
    composerDraft: showColumn ? input.composerDraft : "",
    display,
    liveLine: live?.liveLine ?? null,
    liveKey: live?.liveKey ?? null,
    approval: mode === "confirm" && thread ? buildAmbientApproval(thread) : null,
    shelf: shelf.filter(
      ({ focused, needsReview }, place) => place < listedThreads || focused || needsReview,
    ),
    threadTitle: showColumn ? (title?.trim() ?? "") : "",
    attentionCount: ambientAttentionCount(shelf),
    triggerBadge: ambientTriggerBadge(shelf),
  };
}

/** Only yes or no is answered in the window: of several answers it would give one that nobody sees. */
export function buildAmbientApproval({ operations }: Thread): AmbientApproval | null {
  const call = operations.pendingRequiredActionTool;
  const question = call?.meta?.requiredAction;
  if (!call || !question) return null;
  const [yes, ...others] = buttonsOf(question).filter(
    (button) => !isRejection(buttonAnswer(button)),
  );
  // Needs exactly one button that is no rejection, and one that can be run. With two such buttons
  // primaryId is null, so the question is shown but only the negative answer can be given.
  const isYesOrNo = yes && others.length === 0 && operations.canRunRequiredActionButton(yes.id);
  return {
    title: questionTitleOf(call),
    subtitle: question.description ?? "",
    toolCallId: call.id,
    primaryId: isYesOrNo ? yes.id : null,
    secondaryId: DEFAULT_NEGATIVE_ELEMENT_ID,
  };
}

const buttonAnswer = ({ id: elementId, input }: ReturnType<typeof buttonsOf>[number]) => ({
  elementId,
  input,
});

/**
 * Keeps the order of the list, on which the cut by place in buildAmbientSnapshot depends.
 */
export function buildAmbientShelf(
  threads: readonly ThreadListItem[],
  focusedId: string | null,
): AmbientShelfItem[] {
  return threads.map(({ id, title, status }) => ({
    id,
    title: shownThreadTitle(title),
    needsReview: status === "awaiting_action",
    streaming: isAtWork(status),
    focused: id === focusedId,
  }));
}

export function ambientAttentionCount(shelf: readonly AmbientShelfItem[]): number {
  return shelf.filter(({ needsReview }) => needsReview).length;
}

export function ambientTriggerBadge(shelf: readonly AmbientShelfItem[]): AmbientTriggerBadge {
  const count = ambientAttentionCount(shelf);
  const spinning = shelf.some(({ streaming }) => streaming);
  // Waiting questions set the tone even while other threads work: two waiting and one working give
  // blue, spinning, 2. With none waiting, work alone gives gray and 0.
  if (count > 0) return { tone: "blue", spinning, count };
  return spinning ? { tone: "gray", spinning, count } : NEUTRAL_AMBIENT_BADGE;
}
