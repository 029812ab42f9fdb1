/*
 * Gathers what a tool call shows below its header: a picture, an error or the text of its result.
 * The picture comes from the files that the call returned or, failing that, from the path in its
 * input. The error text and the result exclude each other, and the long form of a result is kept
 * beside the shortened one. The command typed into a terminal is read separately, from the same
 * normalized input.
 */
import { isRecord, listOf, textOf } from "../json.ts";
import type { ToolCallSegment } from "../runtime/conversation/thread/records/segments.ts";
import { mediaKindFromPath } from "../types/file-types.ts";
import { labelText, type ToolLabelContext, trimmedText, withEllipsis } from "./label-text.ts";
import { cleanToolErrorText, isEmptyResult } from "./result-text.ts";
import { normalizeToolInput, toolAction } from "./tool-input.ts";
import { formatToolCall } from "./tool-labels.ts";

export interface ContainerImage {
  containerId: string;
  path: string;
}

/** What a tool call has to show below its header. */
export interface ToolCallBody {
  hasImage: boolean;
  /** An image among the files of the thread. */
  firstImagePath?: string;
  containerImage?: ContainerImage;
  isError: boolean;
  isRequiredAction: boolean;
  errorTitle?: string;
  errorDetail?: string;
  rawDetail?: string;
  truncatedDetail?: string;
}

const detailChars = 2000;

export function toolCallBody(call: ToolCallSegment, context?: ToolLabelContext): ToolCallBody {
  const isError = call.status === "error";
  const errorText = labelText(call.errorText);
  const result = labelText(call.result);
  // Any error text hides the result, whatever the status is. Results that say nothing, such as
  // "null" or a pair of quotes, are left out as well.
  const rawDetail = errorText || isEmptyResult(result) ? undefined : result;
  const image = imageOf(call);
  // `hasImage` is also true for a picture in a container, where `firstImagePath` stays absent.
  return {
    hasImage: image !== undefined,
    ...image,
    isError,
    isRequiredAction: call.status === "awaiting_action",
    errorTitle: isError ? formatToolCall(call.name, call.input, context) : undefined,
    errorDetail: isError && errorText ? cleanToolErrorText(errorText) : undefined,
    rawDetail,
    truncatedDetail: rawDetail && withEllipsis(rawDetail, detailChars),
  };
}

/** What a call of the terminal has typed into it. */
export function terminalCommandOf({ name, input }: ToolCallSegment): string | undefined {
  if (name !== "terminal") return undefined;
  const action = toolAction(name, input);
  const flat = normalizeToolInput(input);
  // A write types its `input` into the terminal, while a run types its command. Other actions type
  // nothing.
  if (action === "write") return trimmedText(flat.input) || undefined;
  // An input with a command but no action gets here too, since `toolAction` reads it as a run.
  return (action === "run" && trimmedText(flat.command || flat.cmd)) || undefined;
}

function imageOf(
  call: ToolCallSegment,
): Pick<ToolCallBody, "firstImagePath" | "containerImage"> | undefined {
  const files = listOf(call.resultFiles).filter(isRecord);
  const file = files.find(({ fileType }) => fileType === "image");
  const input = normalizeToolInput(call.input);
  // Path and container come from the same source. Mixing a returned file with the container of the
  // input could point to a picture that does not exist.
  const path = textOf(file ? file.path : input.path || input.target_path);
  const containerId = textOf(
    file ? file.containerId : input.container_drive_item_id || input.containerId,
  );
  // A returned file has been chosen by its type already; a path from the input is judged by its
  // ending.
  if (!path || (!file && mediaKindFromPath(path) !== "image")) return undefined;
  if (containerId) return { containerImage: { containerId, path } };
  // Without a container only a returned file counts. A path that merely stands in the input yields
  // no picture, as nothing tells where it lies.
  return file && { firstImagePath: path };
}
