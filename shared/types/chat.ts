/** What client and service tell each other about a turn: requests, events, and the JSON in the rows. */

export type MessageRole = "user" | "assistant" | "system";
export type ThreadStatus = "idle" | "streaming" | "awaiting_action" | "waiting" | "error";

/** Whether the agent is at work in a thread, also while it waits for its model. */
export function isAtWork(status: unknown): boolean {
  return status === "streaming" || status === "waiting";
}

/** Whether a turn is open in a thread, also one that waits for the user. */
export function isTurnOpen(status: unknown): boolean {
  return isAtWork(status) || status === "awaiting_action";
}

/** Whether the client wants a turn to run in a thread. */
export type StreamIntent = "running" | "stopped";
export type ThreadMode = "ask" | "work";
export type TextSegmentType = "text" | "thinking" | "summary";
export type SegmentType = TextSegmentType | "tool_call";
export type ToolCallStatus =
  "pending" | "awaiting_action" | "running" | "success" | "error" | "cancelled";
export type TurnOutcome = "completed" | "stopped" | "errored";
export type SendStatus = "uploading" | "ready" | "failed";

export type JsonRecord = Record<string, unknown>;

/** Of a file that comes with a message. */
export const largestAttachmentMb = 256;

/** The title of a thread that has none yet. */
export const DEFAULT_THREAD_TITLE = "New Thread";

/** The error texts of a tool call that was ended from outside. */
export const cancelledText = "Cancelled";
export const rejectedText = "Rejected by user";
export const supersededText = "Superseded by a newer message";

/** What the agent reads behind a failure of which nobody knows how far the work had got. */
export const mayBeDone = "It may have done its work: look before you repeat it.";

/** The `error` event of a post whose message has to wait for another turn. */
export const streamStillActiveText = "Stream still active — use GET /watch/:threadId";

// What a user message carries

export interface ChatFileRef {
  path: string;
  fileType?: "image" | "pdf" | "text" | "code" | "binary";
  mimeType?: string;
  fileName?: string;
  containerId?: string;
  width?: number;
  height?: number;
}

export interface ChatNotification {
  priority?: "low" | "default" | "high";
}

/** The column `config` of a user message. */
export interface ChatConfig {
  prompt: string;
  autoModel?: boolean;
  /** Null when `autoModel` is set. */
  modelId?: string | null;
  mode: ThreadMode;
  effort?: string | null;
  costTier?: string | null;
  files: ChatFileRef[];
  quiet?: boolean;
  notification?: ChatNotification;
  /** Some files of the message are not uploaded, so only the device that has them can send it. */
  lacksFiles?: boolean;
  seenMessages?: SeenMessages;
  /** This is the prompt of an automation, and nothing that the user has just written. */
  automation?: PostingAutomation;
}

export interface PostingAutomation {
  id: string;
  name: string;
  /** The time that its prompt means. The run may come later, as when the machine has slept. */
  dueAt: number;
  /** Its run marks no thread unless there is something worth telling. Older messages don't say. */
  isQuiet?: boolean;
}

/**
 * What its author knew to stand in the thread when he wrote a message. An edit deletes no words of users that have come
 * since without another question.
 */
export interface SeenMessages {
  /** The highest `global_message_order` of a user message. */
  order: number;
  /** User messages that had no such number yet. */
  ids: string[];
}

// What the agent asks

export interface RequiredActionButton {
  type: "button";
  id: string;
  label: string;
  /** Sent back with the decision. Its `decision` names it: "approve", "reject" and so on. */
  input?: JsonRecord;
  variant?: "primary" | "secondary" | "destructive";
  /** The tool that the button runs on the device. */
  target?: { type: "tovane"; name: string };
}

export interface RequiredActionAssignee {
  computerId?: string;
  userId?: string;
}

export interface RequiredAction {
  toolCallId: string;
  toolName: string;
  /** Without it the tool's own is shown. */
  title?: string;
  description?: string;
  elements: RequiredActionButton[];
  assignee?: RequiredActionAssignee;
  timeoutMs?: number;
  expiresAt?: number;
  /** What the service takes for allowed in the rest of the turn, beside this call. */
  grant?: string;
}

export interface RequiredActionDecision {
  toolCallId: string;
  elementId: string;
  input?: JsonRecord;
}

/** Whether an answer to the agent refuses the call. */
export function isRejection({
  elementId,
  input,
}: Pick<RequiredActionDecision, "elementId" | "input">): boolean {
  const decision = typeof input?.decision === "string" ? input.decision : elementId;
  return decision === "reject" || decision === "stop" || decision === "cancel";
}

// The column `content` of a segment

export interface FileEditInfo {
  id: string;
  editType: string;
  /** A list of edits, or its JSON text. */
  hunks?: { insertText?: string; removedText?: string }[] | string;
  containerDriveItemId?: string;
  status?: string;
}

/** A page that a call has read, as it tells others of itself. */
export interface PageLink {
  url: string;
  title?: string;
  image?: string;
  siteName?: string;
}

export interface ToolCallMeta extends JsonRecord {
  requiredAction?: RequiredAction;
  path?: string;
  links?: PageLink[];
}

export interface ToolOutput {
  content?: unknown;
  row?: JsonRecord;
  items?: JsonRecord[];
  total?: number;
  files?: JsonRecord[];
}

export interface StoredTextContent {
  text: string;
  context?: JsonRecord;
}

export interface StoredToolCallContent {
  toolCallId: string;
  name: string;
  input: JsonRecord;
  status: ToolCallStatus;
  category?: string;
  errorText?: string;
  meta?: ToolCallMeta;
  _fileEdit?: FileEditInfo;
  result?: ToolOutput;
}

export type StoredSegmentContent = StoredTextContent | StoredToolCallContent;

// Requests

/** Where a message stands in its thread. */
export interface MessageCut {
  globalMessageOrder: number | null;
  createdAt: number;
  id: string;
}

/** POST /chat/stream */
export interface StreamRequestBody {
  threadId: string;
  content?: string;
  spaceId?: string;
  modelId?: string;
  files?: ChatFileRef[];
  userMessageId?: string;
  /** In place of a new message: a stored one whose reply is missing or failed. */
  rerunMessageId?: string;
  /** For an edit: the message that goes, with all that follows it. */
  truncateFromMessageId?: string;
  truncateFromMessageOrder?: MessageCut;
  /** What that message was to replace itself, the oldest first: it may never have arrived. */
  truncateFromEarlierIds?: string[];
  /** Without it, an edit takes all that follows along. */
  seenMessages?: SeenMessages;
  /** Without it, no message comes too late. */
  writtenAt?: number;
  /** By the same clock, which may be months off. */
  sentAt?: number;
  mode?: ThreadMode;
  visibility?: "private" | "incognito";
  /** What the user had open. The service stores it unread. */
  agentContextSnapshot?: object;
  effort?: string;
  costTier?: string;
  notification?: ChatNotification;
  deviceComputerId?: string;
}

/** POST /chat/resume. Without decisions, a failed reply goes on. */
export interface ResumeRequestBody {
  threadId: string;
  /** The reply that goes on, when others have followed it. */
  replyId?: string;
  decisions?: RequiredActionDecision[];
  deviceComputerId?: string;
}

/** POST /chat/stop */
export interface StopRequestBody {
  threadId: string;
}

/** The code of a refused edit: it would delete what its author has not seen. */
export const unseenMessages = "unseen_messages";

/** The code of a message that was long on its way, while its author has gone on elsewhere, or for more than a month. */
export const lateMessage = "late_message";

// Events

/** Each run of a turn is an epoch, whose numbered events count 0, 1, 2 … without a hole. */
export interface EventNumber {
  epochId: string;
  sequence: number;
}

/** `order` counts from 0 through the whole message. */
export interface SegmentPosition {
  messageId: string;
  order: number;
}

/** `deltaIndex` counts from 0 in each segment. */
export interface DeltaPosition extends SegmentPosition {
  deltaIndex: number;
}

export interface TurnFailure {
  text: string;
  code?: string;
  /** The model would have answered nobody just then. */
  isOutage?: boolean;
}

/** The payloads of the events that also carry an `EventNumber`. */
export interface NumberedPayloads {
  /** A finished segment, whole. `content` is the JSON text of a `StoredSegmentContent`. */
  segment: SegmentPosition & { id: string; type: SegmentType; content: string };
  segment_start: SegmentPosition & { segmentId: string; type: SegmentType; spaceId: string };
  text: DeltaPosition & { content: string };
  thinking: DeltaPosition & { content: string };
  thinking_done: SegmentPosition;
  summary: SegmentPosition & { content: string };
  tool_call_start: SegmentPosition & { id: string; name: string; meta?: ToolCallMeta };
  tool_input_delta: DeltaPosition & { id: string; delta: string };
  tool_call: SegmentPosition & { id: string; name: string; input: JsonRecord };
  /** Of a call that failed, `content` is the error text. Any further key belongs to the call's `meta`. */
  tool_result: SegmentPosition &
    ToolOutput & { toolUseId: string; name: string; status: ToolCallStatus };
  /** Ends a run. It has no number, and may have no message, when the turn's events are no longer kept. */
  done: { messageId?: string; error?: TurnFailure };
}

export interface UnnumberedPayloads {
  connected: Record<string, never>;
  model: { modelId: string };
  active_turn: { assistantMessageId: string; replyToMessageId: string };
  user_message: { id: string; content: string; files: ChatFileRef[] };
  /** Stands around events that are sent again. */
  replay: { active: boolean };
  tool_call_update: SegmentPosition & { toolUseId: string; name: string; meta: ToolCallMeta };
  tool_action_required: { requiredAction: RequiredAction };
  stream_error: TurnFailure;
  /** Plain text, where all others are JSON. */
  error: string;
}

/** The data of each server-sent event, by its name. */
export type ChatStreamPayloads = UnnumberedPayloads & {
  [Name in keyof NumberedPayloads]: NumberedPayloads[Name] & Partial<EventNumber>;
};

export type ChatStreamEvent = {
  [Name in keyof ChatStreamPayloads]: { event: Name; data: ChatStreamPayloads[Name] };
}[keyof ChatStreamPayloads];
