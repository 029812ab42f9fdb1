import type { SqlRow } from "../../../../sync/engine.ts";
import type {
  ChatConfig,
  ChatFileRef,
  MessageCut,
  SendStatus,
  ThreadMode,
} from "../../../../types/chat.ts";
import { chatFileRef } from "../../../files/file-client.ts";
import type { ChatFileType, UploadResult } from "../../../files/thread-files.ts";
import type { StreamParams } from "../connection/chat-requests.ts";
import type { ThreadMessage } from "../records/messages.ts";

export interface PendingSendFile {
  /** The id of its attachment, and its key among the files that the page keeps. */
  id: string;
  name: string;
  /** Empty for a file that is uploaded, or whose bytes this page has not found. */
  localUrl: string;
  mimeType: string;
  fileType: ChatFileType;
  status: "pending" | "uploading" | "ready" | "error";
  uploadResult?: UploadResult;
  width?: number;
  height?: number;
  errorMessage?: string;
}

/** What an edit replaces. */
export interface PendingEdit {
  /** Where the edited message stands. */
  cut: MessageCut;
  /** Its turn, which the new message takes over. */
  turnOrder: number | null;
  /** It and all that follows it. */
  cleanupIds: readonly string[];
  /** The edited message is itself an edit of this, and may never reach the service. */
  earlier?: PendingEdit;
}

export type RerunParams = Pick<StreamParams, "modelId" | "effort" | "costTier">;

/** A message on its way to the service. Plain data, never changed in place. */
export interface PendingSend {
  messageId: string;
  threadId: string;
  spaceId: string;
  userId: string;
  text: string;
  modelId: string | null;
  mode: ThreadMode;
  visibility?: "incognito";
  config: ChatConfig;
  agentContextSnapshot: object;
  files: readonly PendingSendFile[];
  createdAt: number;
  edit?: PendingEdit;
  status: SendStatus | null;
  /**
   * Sync alone will not do: the service has refused it before, or it edits a message without a turn,
   * by which its row would be known for an edit.
   */
  needsPost?: boolean;
  /** It is sent however late it is, mostly since its user has pressed "Retry". */
  isAskedAgain?: boolean;
  /** The service has refused to open its turn. */
  isTurnRefused?: boolean;
  /** Its post names the stored message instead of bringing it. */
  rerun?: RerunParams;
  /** The local database has its row. */
  isStored: boolean;
  /** The service has it, while it waits here for its reply. */
  hasArrived?: boolean;
  /** Left by an earlier page, or by another window: this page does nothing for it before a retry. */
  isRestored?: boolean;
}

/** Whether the service is about to get it. One that was refused lets others go first. */
export function isOnItsWay({ status, hasArrived, isRestored }: PendingSend): boolean {
  return status !== "failed" && !hasArrived && !isRestored;
}

/**
 * Whether its row says that the service has it. An edit may be refused until its turn begins, and the row of a
 * message with files gets there before they do.
 */
export function isTaken(row: SqlRow | undefined, { edit, status }: PendingSend): boolean {
  return typeof (edit || status ? row?.seen_at : row?.global_message_order) === "number";
}

/** The first one is the oldest. */
export function editsUntil(edit: PendingEdit): PendingEdit[] {
  return [...(edit.earlier ? editsUntil(edit.earlier) : []), edit];
}

/** All that goes once an edit is answered. */
export function replacedIds(edit: PendingEdit): string[] {
  return editsUntil(edit).flatMap(({ cleanupIds }) => cleanupIds);
}

export function hasFilesToUpload(files: readonly PendingSendFile[]): boolean {
  return files.some(({ status }) => status !== "ready");
}

export function chatFilesOf(files: readonly PendingSendFile[]): ChatFileRef[] {
  return files.flatMap((file) => (file.uploadResult ? chatFileRef(file, file.uploadResult) : []));
}

export function withFiles(config: ChatConfig, files: readonly PendingSendFile[]): ChatConfig {
  return { ...config, files: chatFilesOf(files), lacksFiles: hasFilesToUpload(files) || undefined };
}

/** The message as the transcript shows it until its row is read. */
export function localUserMessage(pending: PendingSend): ThreadMessage {
  const files = chatFilesOf(pending.files);
  return {
    id: pending.messageId,
    role: "user",
    created_at: pending.createdAt,
    model_id: pending.modelId,
    config: pending.config,
    segments: pending.text ? [{ type: "text", content: pending.text, order: 0 }] : [],
    ...(files.length > 0 && { files }),
    agentContextSnapshot: pending.agentContextSnapshot,
    seen_at: null,
    send_status: pending.status,
  };
}

export function buildParams(pending: PendingSend): StreamParams {
  const { config, edit, rerun, spaceId } = pending;
  const { seenMessages } = config;
  const files = chatFilesOf(pending.files);
  if (rerun) return { rerunMessageId: pending.messageId, spaceId, files, seenMessages, ...rerun };
  return {
    spaceId,
    modelId: pending.modelId ?? undefined,
    files,
    userMessageId: pending.messageId,
    content: pending.text,
    mode: pending.mode,
    visibility: pending.visibility,
    truncateFromMessageId: edit?.cut.id,
    truncateFromMessageOrder: edit?.cut,
    truncateFromEarlierIds: edit?.earlier && editsUntil(edit.earlier).map(({ cut }) => cut.id),
    seenMessages,
    writtenAt: pending.isAskedAgain ? undefined : pending.createdAt,
    agentContextSnapshot: pending.agentContextSnapshot,
    effort: config.effort ?? undefined,
    costTier: config.costTier ?? undefined,
    notification: config.notification,
  };
}
