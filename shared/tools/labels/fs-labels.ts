/*
 * Words the labels for file calls: full ones for the call, shortened ones for live activity, and a
 * subtitle. Reads go their own way through readLabel, which picks the wording by media kind and
 * phase and then adds the range of lines. The other actions are looked up in tables whose finders
 * supply a path, a source or a pattern. The full and the short finders share one source, so they
 * differ in length and not in what they show.
 */
import { msg, t } from "@lingui/core/macro";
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

/**
 * Only reads word the phases differently; other file actions keep the call's wording throughout.
 */
export type CallPhase = "call" | "success" | "error";
export type MediaKind = "image" | "audio" | "video" | "pdf";

/**
 * Matches the end of the path in any case: "a.PNG" is an image, "a.png.txt" is none of these. The
 * expressions are shared between calls, so don't add the g flag, which makes test remember its
 * last position.
 */
const mediaEndings: [MediaKind, RegExp][] = [
  ["image", /\.(png|jpe?g|gif|webp|svg|bmp|ico|avif)$/i],
  ["audio", /\.(mp3|wav|m4a|aac|ogg|opus|flac)$/i],
  ["video", /\.(mp4|mov|webm|mkv|avi)$/i],
  ["pdf", /\.pdf$/i],
];

/**
 * Holds functions and not finished texts, so the language is the one in force when a label is
 * made.
 */
const readLabels: Record<MediaKind | "text", Record<CallPhase, (path: string) => string>> = {
  image: {
    call: (path) => t`View image ${path}`,
    success: (path) => t`Viewed image ${path}`,
    error: (path) => t`Failed to view image ${path}`,
  },
  audio: {
    call: (path) => t`Load audio ${path}`,
    success: (path) => t`Loaded audio ${path}`,
    error: (path) => t`Failed to load audio ${path}`,
  },
  video: {
    call: (path) => t`Load video ${path}`,
    success: (path) => t`Loaded video ${path}`,
    error: (path) => t`Failed to load video ${path}`,
  },
  pdf: {
    call: (path) => t`Read PDF ${path}`,
    // In English the finished read is spelled like the pending one. The context gives it a message
    // of its own, so that other languages can tell the two apart.
    success: (path) => t({ message: `Read PDF ${path}`, context: "done" }),
    error: (path) => t`Failed to read PDF ${path}`,
  },
  text: {
    call: (path) => t`Read ${path}`,
    success: (path) => t({ message: `Read ${path}`, context: "done" }),
    error: (path) => t`Failed to read ${path}`,
  },
};

/**
 * Undefined means no known media ending, or a path that isn't a string yet; readLabel treats both
 * as text.
 */
export function fileMediaKind(path: unknown): MediaKind | undefined {
  if (typeof path !== "string") return undefined;
  return mediaEndings.find(([, ending]) => ending.test(displayFilePath(path)))?.[0];
}

/**
 * The kind comes from input.path, since the path argument may have been shortened and lost its
 * ending.
 */
function readLabel(input: JsonRecord, path: string, phase: CallPhase): string {
  const label = readLabels[fileMediaKind(input.path) ?? "text"][phase](path);
  const range = readRange(input);
  return range ? `${label} ${range}` : label;
}

const filePath: LabelBuilder = (input, context) =>
  pathLabel(input, t`file`, context?.containerNames);
const shortFilePath: LabelBuilder = (input, context) => truncateLabel(filePath(input, context), 30);
const path = about(filePath);
const shortPath = about(shortFilePath);

/**
 * Move and copy name their file in source_path, not in path.
 */
const sourcePath: LabelBuilder = (input) => labelText(input.source_path, t`file`);
const source = about(sourcePath);
const shortSource = about((input) => truncateLabel(sourcePath(input), 25));

const patternOf: LabelBuilder = (input) => labelText(input.pattern);
const pattern = about(patternOf);
const shortPattern = about((input) => truncateLabel(input.pattern, 25));

/**
 * Has no read row, because fsCallLabel handles reads before it gets here.
 */
const callLabels = byAction(
  {
    list: driveListLabel,
    write: path((path) => t`Write ${path}`),
    delete: path((path) => t`Delete ${path}`),
    move: source((path) => t`Move ${path}`),
    copy: source((path) => t`Copy ${path}`),
    grep: pattern((pattern) => t`Search "${pattern}"`),
    glob: pattern((pattern) => t`Find files matching "${pattern}"`),
    info: path((path) => t`Info ${path}`),
  },
  msg`File operation`,
);

/**
 * The phase defaults to the call, so this also fits where a two-argument builder is expected.
 */
export function fsCallLabel(
  input: JsonRecord,
  context?: ToolLabelContext,
  phase: CallPhase = "call",
): string {
  if (input.action !== "read") return callLabels(input, context);
  return readLabel(input, filePath(input, context), phase);
}

export const fsActivityLabel = byAction(
  {
    // The range is added after the path is cut, so a long path can't push it out. The phase is
    // fixed, and this label doesn't change when the read ends.
    read: (input, context) => readLabel(input, shortFilePath(input, context), "call"),
    // Cuts the whole sentence at 36, the opening verb included, unlike the rows that cut just
    // their subject.
    list: (input, context) => truncateLabel(driveListLabel(input, context), 36),
    write: shortPath((path) => t`Write ${path}`),
    delete: shortPath((path) => t`Delete ${path}`),
    move: shortSource((path) => t`Move ${path}`),
    copy: shortSource((path) => t`Copy ${path}`),
    grep: shortPattern((pattern) => t`Search "${pattern}"`),
    glob: shortPattern((pattern) => t`Find "${pattern}"`),
    info: shortPath((path) => t`Info ${path}`),
  },
  msg`File operation`,
);

const transfer: LabelBuilder = (input) => `${sourcePath(input)} → ${labelText(input.target_path)}`;

/**
 * Actions without a row here, reads among them, show the full path.
 */
export const fsSubtitle = byAction(
  { move: transfer, copy: transfer, grep: patternOf, glob: patternOf },
  filePath,
);

/**
 * An explicit root beats all else. A container id counts only without a path, so a call with both
 * is named by its path.
 */
function driveListLabel(input: JsonRecord, context?: ToolLabelContext): string {
  const containerId = input.container_drive_item_id;
  if (input.root === true) return t`Browse Drive`;
  const isContainer = typeof containerId === "string" && !input.path;
  const name = isContainer
    ? nameOf(containerId, context?.containerNames)
    : filePath(input, context);
  return name ? t`Open ${name}` : t`Browse Drive`;
}

function readRange(input: JsonRecord): string {
  // Images, audio, video and PDFs show no range, even if the input has one.
  if (fileMediaKind(input.path)) return "";
  // Zero stands for missing, so an offset of 0 reads as a start at the first line.
  const offset = typeof input.offset === "number" ? input.offset : 0;
  const limit = typeof input.limit === "number" ? input.limit : 0;
  // Reading from the end ignores the offset.
  if (input.fromEnd === true) return limit ? t`(last ${limit} lines)` : t`(tail)`;
  // The last line is included, hence the minus one. The value means something only when both
  // numbers are set, the one case that uses it.
  const last = offset + limit - 1;
  if (offset) return limit ? t`(lines ${offset}–${last})` : t`(from line ${offset})`;
  return limit ? t`(first ${limit} lines)` : "";
}
