import { textOf } from "../../../../json.ts";
import { lastPathSegment } from "../../../../last-path-segment.ts";
import { callActivityLabel } from "../../../../tools/activity-kinds.ts";
import { callStateOf } from "../../../../tools/call-state.ts";
import { displayFilePath, type NameLookup, nameOf } from "../../../../tools/label-text.ts";
import { inputContainerId, normalizeToolInput } from "../../../../tools/tool-input.ts";
import { isTextFilePath } from "../../../../types/file-types.ts";
import { fileTypeIconName } from "../../../ground/icons/file-type-icon.ts";
import {
  type DiffLine,
  diffLinesFromHunks,
  fileEditLineStats,
  type LineStats,
} from "../../thread/display/file-edit-lines.ts";
import { isRunningToolCall, type ToolCallSegment } from "../../thread/records/segments.ts";

export type FileEditRenderMode = "none" | "streaming-plain" | "diff" | "highlight";

/** What the card of a written or deleted file is drawn from. */
export interface FileEditCardState {
  path: string;
  containerId?: string;
  computerId?: string;
  /** A part of the file, where `content` is all of it. */
  editSnippet?: string;
  content?: string;
  encoding: string;
  isDelete: boolean;
  isBinary: boolean;
  isRunning: boolean;
  /** The call waits for permission. */
  isAsking: boolean;
  /** The call has failed, or was cancelled. */
  isTerminal: boolean;
  editType?: string;
  containerLabel?: string;
  hasRenderableContent: boolean;
  /** The call has ended well, and what it has changed is still to be told. */
  awaitingHunks: boolean;
  displayPath: string;
  title: string;
  lineStats: LineStats;
  /** The name of the picture for the file's type. */
  iconDef: string;
  diffLines?: readonly DiffLine[];
  cardStatus: string;
  codeText: string;
  fileExtension: string;
  pathOpenable: boolean;
}

export function isFileEditToolCall({ name, input }: ToolCallSegment): boolean {
  const { action } = normalizeToolInput(input);
  return name === "fs" && (action === "write" || action === "delete");
}

export function buildFileEditCardState(
  call: ToolCallSegment,
  containerNames?: NameLookup,
): FileEditCardState {
  const { fileEdit } = call;
  const input = normalizeToolInput(call.input);
  const path = textOf(input.path) ?? "";
  const fileName = lastPathSegment(path);
  const containerId = textOf(fileEdit?.containerDriveItemId) || inputContainerId(input);
  const containerLabel = nameOf(containerId, containerNames);
  const [editSnippet, content] = [textOf(input.editSnippet), textOf(input.content)];
  const codeText = editSnippet || content || "";
  const encoding = textOf(input.encoding) ?? "utf-8";
  const editType = textOf(fileEdit?.editType) ?? (editSnippet ? "fast-apply" : undefined);
  const isDelete = call.name === "fs" && input.action === "delete";
  const isBinary = path !== "" && (encoding === "base64" || !isTextFilePath(path));
  const isRunning = isRunningToolCall(call);
  const isTerminal =
    call.status === "error" || call.status === "cancelled" || Boolean(call.errorText);
  const isDone = call.status === "success" && !isTerminal;
  const saysNothing = !fileEdit?.id && !codeText;
  return {
    path,
    containerId,
    computerId: textOf(input.computerId),
    editSnippet,
    content,
    encoding,
    isDelete,
    isBinary,
    isRunning,
    isAsking: call.status === "awaiting_action",
    isTerminal,
    editType,
    containerLabel,
    hasRenderableContent: codeText !== "",
    awaitingHunks: isDone && saysNothing && !isDelete && !isBinary && Boolean(call.id && path),
    displayPath: shownPath(path, containerLabel),
    title: callActivityLabel(isDelete ? "deleting" : "writing", callStateOf(call)),
    lineStats: fileEditLineStats(editType, content, fileEdit?.hunks) ?? { added: 0, removed: 0 },
    iconDef: fileTypeIconName(fileName),
    diffLines: diffLinesFromHunks(editType, fileEdit?.hunks) ?? undefined,
    cardStatus: isRunning ? "streaming" : textOf(fileEdit?.status) || "complete",
    codeText,
    fileExtension: /\.([^.]*)$/.exec(fileName)?.[1]?.toLowerCase() ?? "",
    pathOpenable: !(isDelete && isDone),
  };
}

/** What the service has recorded of a change holds over what the call carries. */
export function applyTurnDiff(
  state: FileEditCardState,
  { diffLines, lineStats }: { diffLines?: readonly DiffLine[] | null; lineStats: LineStats },
): FileEditCardState {
  state.diffLines = diffLines ?? undefined;
  state.lineStats = lineStats;
  state.awaitingHunks = false;
  state.hasRenderableContent = Boolean(diffLines?.length);
  return state;
}

export function decideFileEditRenderMode(state: FileEditCardState): {
  mode: FileEditRenderMode;
  highlightDiffMode?: "added";
} {
  if (state.isBinary || state.awaitingHunks) return { mode: "none" };
  if (state.isRunning) {
    return { mode: state.hasRenderableContent || state.codeText ? "streaming-plain" : "none" };
  }
  if (state.diffLines?.length) return { mode: "diff" };
  if (!state.hasRenderableContent) return { mode: "none" };
  return {
    mode: "highlight",
    highlightDiffMode: state.editType === "create" ? "added" : undefined,
  };
}

export function hasFileEditCardBody(state: FileEditCardState): boolean {
  return state.isBinary || decideFileEditRenderMode(state).mode !== "none";
}

function shownPath(path: string, containerLabel: string | undefined): string {
  const shown = displayFilePath(path);
  if (!path || shown !== path || !containerLabel) return shown;
  return `${containerLabel}/${path}`.replace(/\/+/g, "/");
}
