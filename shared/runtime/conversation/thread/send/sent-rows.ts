import { parseJson, parseRecord } from "../../../../json.ts";
import type { SqlRow } from "../../../../sync/engine.ts";
import { compareMessageOrder } from "../../../../sync/message-order.ts";
import {
  deleteMessages,
  insertMessage,
  selectMessagesFromOrder,
  updateMessageSendStatus,
} from "../../../../sync/queries/message-changes.ts";
import { selectMessageById } from "../../../../sync/queries/messages.ts";
import { insertSegment, selectMessageTextSegments } from "../../../../sync/queries/segments.ts";
import type { Statement } from "../../../../sync/queries/sql.ts";
import {
  requestThreadTurn,
  truncateThread,
  updateThreadMode,
  updateThreadModel,
} from "../../../../sync/queries/thread-changes.ts";
import { deriveSegmentId } from "../../../../sync/segment-id.ts";
import type { ChatConfig, ChatFileRef, MessageCut } from "../../../../types/chat.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { uploadedFile } from "../../../files/thread-files.ts";
import { executeAll } from "../../../ground/db/sql-writer.ts";
import { normalizeThreadMode } from "../thread-mode.ts";
import { buildChatConfig } from "./chat-config.ts";
import {
  chatFilesOf,
  type PendingEdit,
  type PendingSend,
  type RerunParams,
  replacedIds,
} from "./pending-send.ts";

/** What sending reads from the local database and writes to it. */
export class SentRows {
  constructor(private readonly runtime: AppRuntime) {}

  async read(messageId: string): Promise<SqlRow | undefined> {
    return (await this.runtime.db.getAll(...selectMessageById(messageId)))[0];
  }

  /** The messages of a thread from one of them on, up to the last number. */
  async idsBetween(threadId: string, cut: MessageCut, lastOrder = Infinity): Promise<string[]> {
    const query = selectMessagesFromOrder(threadId, cut.globalMessageOrder);
    const rows = await this.runtime.db.getAll(...query);
    return rows
      .filter((row) => compareMessageOrder(row, cut) >= 0)
      .filter((row) => Number(row.global_message_order) <= lastOrder)
      .map(({ id }) => id as string);
  }

  /** For a message of which this device has nothing but its row. */
  async rebuildPending(
    messageId: string,
    userId: string,
    rerun?: RerunParams,
  ): Promise<PendingSend | null> {
    const row = await this.read(messageId);
    if (row?.role !== "user") return null;
    const segments = await this.runtime.db.getAll(...selectMessageTextSegments(messageId));
    const text = segments.map(({ content }) => parseRecord(content)?.text ?? "").join("\n");
    const stored: unknown = parseJson(row.files);
    const refs: ChatFileRef[] = Array.isArray(stored) ? stored : [];
    const config = parseRecord(row.config) as ChatConfig | null;
    const mode = normalizeThreadMode(config?.mode);
    const modelId = row.model_id as string | null;
    return {
      messageId,
      threadId: row.thread_id as string,
      spaceId: row.space_id as string,
      userId,
      text,
      modelId,
      mode,
      config: config ?? buildChatConfig(text, modelId, mode, null, null, refs),
      agentContextSnapshot:
        parseRecord(row.agent_context_snapshot) ??
        this.runtime.agentContext.captureForCurrentWindow({ linkedFiles: refs }),
      files: refs.map((ref) => ({ ...uploadedFile(ref), localUrl: "", status: "ready" })),
      createdAt: row.created_at as number,
      status: "failed",
      rerun: row.send_status === "failed" ? undefined : rerun,
      isStored: true,
    };
  }

  /** Does nothing when the row is there: a page that starts may have written it from the outbox. */
  insert(pending: PendingSend): Promise<void> {
    const { messageId, threadId, spaceId, userId, modelId, text, createdAt: time } = pending;
    const owner = { threadId, spaceId, userId, time };
    const message = insertMessage({
      ...owner,
      id: messageId,
      role: "user",
      modelId,
      files: chatFilesOf(pending.files),
      senderComputerId: this.runtime.computer.deviceComputerId,
      agentContextSnapshot: pending.agentContextSnapshot,
      config: pending.config,
      turnOrder: pending.edit?.turnOrder,
      sendStatus: pending.status,
    });
    const segment = insertSegment({
      ...owner,
      id: deriveSegmentId(messageId, 0),
      messageId,
      type: "text",
      content: JSON.stringify({ text }),
      order: 0,
    });
    const statements = [
      ...(modelId ? [updateThreadModel(threadId, modelId, time)] : []),
      updateThreadMode(threadId, pending.mode, time),
      ...(text ? [message, segment] : [message]),
      ...turnRequestFor(pending),
    ];
    return this.write(pending, statements, { unless: selectMessageById(messageId) });
  }

  updateStatus(pending: PendingSend): Promise<void> {
    const { messageId, status, files, config } = pending;
    const update = updateMessageSendStatus(messageId, status, chatFilesOf(files), config);
    return this.write(pending, [update, ...turnRequestFor(pending)]);
  }

  truncate(pending: PendingSend, edit: PendingEdit): Promise<void> {
    const thread = truncateThread(pending.threadId, edit.turnOrder, Date.now());
    return this.write(pending, [...deleteMessages(replacedIds(edit)), thread]);
  }

  deleteReplaced(pending: PendingSend, edit: PendingEdit): Promise<void> {
    return this.write(pending, deleteMessages(replacedIds(edit)));
  }

  private write(
    { userId }: PendingSend,
    statements: readonly Statement[],
    { unless }: { unless?: Statement } = {},
  ): Promise<void> {
    return this.runtime.db.writeTransaction(async (transaction) => {
      // The database is that of whoever is signed in by now.
      if (this.runtime.session.user?.id !== userId) throw new Error("The account has changed.");
      if (unless && (await transaction.getAll(...unless)).length > 0) return;
      await executeAll(transaction, statements);
    });
  }
}

/** With this the service answers a message that only sync brings, should its post never arrive. */
function turnRequestFor({ threadId, status }: PendingSend): Statement[] {
  return status === null || status === "ready" ? requestThreadTurn(threadId, Date.now()) : [];
}
