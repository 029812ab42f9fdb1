import { isRecord, recordOf, textOf } from "../../../../json.ts";
import type {
  FileEditInfo,
  JsonRecord,
  StoredSegmentContent,
  StoredTextContent,
  StoredToolCallContent,
  TextSegmentType,
  ToolCallMeta,
  ToolCallStatus,
} from "../../../../types/chat.ts";
import { isActiveToolCallStatus, isTextSegmentType } from "./vocabulary.ts";

/** Absent only on segments made here from typed text. */
interface SegmentIdentity {
  segmentId?: string;
  messageId?: string;
  /** Texts and tool calls of a message share one numbering. */
  order?: number;
}

export interface TextSegment extends SegmentIdentity {
  type: TextSegmentType;
  content: string;
  context?: JsonRecord;
  /** When a live thought ended. */
  completedAt?: number;
}

export interface ToolCallSegment extends SegmentIdentity {
  type: "tool_call";
  id: string;
  /** Empty while the stream has not named the tool. */
  name: string;
  input: JsonRecord;
  status: ToolCallStatus;
  result?: unknown;
  resultRow?: JsonRecord;
  resultItems?: JsonRecord[];
  resultTotal?: number;
  resultFiles?: JsonRecord[];
  errorText?: string;
  meta?: ToolCallMeta;
  fileEdit?: FileEditInfo;
  /** The input as far as it has streamed; never stored. */
  rawInputJson?: string;
}

/** Never changed in place: readers tell a change by identity. */
export type Segment = TextSegment | ToolCallSegment;

export interface SegmentRow {
  id: string;
  type: string;
  /** A `StoredSegmentContent`, or its JSON text. */
  content: unknown;
  order: number;
  messageId?: string;
  message_id?: string;
}

export function isToolCall(segment: Segment): segment is ToolCallSegment {
  return segment.type === "tool_call";
}

export function isActiveToolCall(segment: Segment): boolean {
  return isToolCall(segment) && isActiveToolCallStatus(segment.status);
}

/** Unlike an active call, a running one does not wait for the user. */
export function isRunningToolCall({ status }: ToolCallSegment): boolean {
  return status === "pending" || status === "running";
}

export function segmentContentLength(segment: Segment): number {
  return isToolCall(segment) ? 0 : segment.content.length;
}

/** Throws for an unknown type, and for content that cannot be read. */
export function segmentFromRow(row: SegmentRow): Segment {
  const { type } = row;
  if (type !== "tool_call" && !isTextSegmentType(type)) {
    throw new Error(`Unknown segment type: ${type}`);
  }
  const stored: unknown = typeof row.content === "string" ? JSON.parse(row.content) : row.content;
  if (!isRecord(stored)) throw new Error(`Segment ${row.id} has no content`);
  const identity = {
    segmentId: row.id,
    messageId: row.messageId ?? row.message_id,
    order: row.order,
  };

  if (type !== "tool_call") {
    const { text, context } = stored as Partial<StoredTextContent>;
    const content = typeof text === "string" ? text : "";
    return { type, content, ...(context && { context }), ...identity };
  }
  const call = stored as Partial<StoredToolCallContent>;
  return {
    type,
    id: call.toolCallId || row.id,
    name: textOf(call.name) ?? "",
    input: recordOf(call.input),
    status: call.status ?? "pending",
    errorText: textOf(call.errorText),
    meta: call.meta,
    result: call.result?.content,
    resultRow: call.result?.row,
    resultItems: call.result?.items,
    resultTotal: call.result?.total,
    resultFiles: call.result?.files,
    fileEdit: call._fileEdit,
    ...identity,
  };
}

export function toStoredSegmentContent(segment: Segment): StoredSegmentContent {
  if (!isToolCall(segment)) return { text: segment.content };
  const result = {
    content: segment.result,
    row: segment.resultRow,
    items: segment.resultItems,
    total: segment.resultTotal,
    files: segment.resultFiles,
  };
  return {
    toolCallId: segment.id,
    name: segment.name,
    input: segment.input,
    status: segment.status,
    category: "standard",
    errorText: segment.errorText,
    meta: segment.meta,
    _fileEdit: segment.fileEdit,
    ...(Object.values(result).some(Boolean) && { result }),
  };
}
