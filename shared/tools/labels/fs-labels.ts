import { msg, t } from "@lingui/core/macro";
import { type MessageDescriptor, translate } from "../../locale/i18n.ts";
import type { JsonRecord } from "../../types/chat.ts";
import {
  displayFilePath,
  labelText,
  nameOf,
  pathLabel,
  type ToolLabelContext,
  truncateLabel,
} from "../label-text.ts";
import { about, byAction, type LabelBuilder } from "./label-table.ts";

export type CallPhase = "call" | "success" | "error";
export type MediaKind = "image" | "audio" | "video" | "pdf";

const MEDIA_ENDINGS: [MediaKind, RegExp][] = [
  ["image", /\.(png|jpe?g|gif|webp|svg|bmp|ico|avif)$/i],
  ["audio", /\.(mp3|wav|m4a|aac|ogg|opus|flac)$/i],
  ["video", /\.(mp4|mov|webm|mkv|avi)$/i],
  ["pdf", /\.pdf$/i],
];

const READ_VERBS: Record<MediaKind | "text", Record<CallPhase, MessageDescriptor>> = {
  image: { call: msg`View image`, success: msg`Viewed image`, error: msg`Failed to view image` },
  audio: { call: msg`Load audio`, success: msg`Loaded audio`, error: msg`Failed to load audio` },
  video: { call: msg`Load video`, success: msg`Loaded video`, error: msg`Failed to load video` },
  pdf: { call: msg`Read PDF`, success: msg`Read PDF`, error: msg`Failed to read PDF` },
  text: { call: msg`Read`, success: msg`Read`, error: msg`Failed to read` },
};

export function fileMediaKind(path: unknown): MediaKind | undefined {
  if (typeof path !== "string") return undefined;
  return MEDIA_ENDINGS.find(([, ending]) => ending.test(displayFilePath(path)))?.[0];
}

export function fileReadVerb(input: JsonRecord, phase: CallPhase): string {
  return translate(READ_VERBS[fileMediaKind(input.path) ?? "text"][phase]);
}

const filePath: LabelBuilder = (input, context) =>
  pathLabel(input, "file", context?.containerNames);
const shortFilePath: LabelBuilder = (input, context) => truncateLabel(filePath(input, context), 30);
const path = about(filePath);
const shortPath = about(shortFilePath);

const callLabels = byAction(
  {
    list: driveListLabel,
    write: path((path) => t`Write ${path}`),
    delete: path((path) => t`Delete ${path}`),
    move: (input) => t`Move ${labelText(input.source_path, "file")}`,
    copy: (input) => t`Copy ${labelText(input.source_path, "file")}`,
    grep: (input) => t`Search "${labelText(input.pattern)}"`,
    glob: (input) => t`Find files matching "${labelText(input.pattern)}"`,
    info: path((path) => t`Info ${path}`),
  },
  msg`File operation`,
);

export function fsCallLabel(
  input: JsonRecord,
  context?: ToolLabelContext,
  phase: CallPhase = "call",
): string {
  if (input.action !== "read") return callLabels(input, context);
  return `${fileReadVerb(input, phase)} ${filePath(input, context)}${readRange(input)}`;
}

export const fsActivityLabel = byAction(
  {
    read: (input, context) =>
      `${fileReadVerb(input, "call")} ${shortFilePath(input, context)}${readRange(input)}`,
    list: (input, context) => truncateLabel(driveListLabel(input, context), 36),
    write: shortPath((path) => t`Write ${path}`),
    delete: shortPath((path) => t`Delete ${path}`),
    move: (input) => t`Move ${truncateLabel(labelText(input.source_path, "file"), 25)}`,
    copy: (input) => t`Copy ${truncateLabel(labelText(input.source_path, "file"), 25)}`,
    grep: (input) => t`Search "${truncateLabel(input.pattern, 25)}"`,
    glob: (input) => t`Find "${truncateLabel(input.pattern, 25)}"`,
    info: shortPath((path) => t`Info ${path}`),
  },
  msg`File operation`,
);

const transfer: LabelBuilder = (input) =>
  `${labelText(input.source_path, "file")} → ${labelText(input.target_path)}`;
const pattern: LabelBuilder = (input) => labelText(input.pattern);

export const fsSubtitle = byAction(
  { move: transfer, copy: transfer, grep: pattern, glob: pattern },
  filePath,
);

function driveListLabel(input: JsonRecord, context?: ToolLabelContext): string {
  const containerId = input.container_drive_item_id;
  if (input.root === true) return t`Browse Drive`;
  if (typeof containerId !== "string" || input.path) return t`Open ${filePath(input, context)}`;
  const name = nameOf(containerId, context?.containerNames);
  return name ? t`Open ${name}` : t`Browse Drive`;
}

function readRange(input: JsonRecord): string {
  if (fileMediaKind(input.path)) return "";
  const offset = typeof input.offset === "number" ? input.offset : 0;
  const limit = typeof input.limit === "number" ? input.limit : 0;
  if (input.fromEnd === true) return limit ? ` (last ${limit} lines)` : " (tail)";
  if (offset) return limit ? ` (lines ${offset}–${offset + limit - 1})` : ` (from line ${offset})`;
  return limit ? ` (first ${limit} lines)` : "";
}
