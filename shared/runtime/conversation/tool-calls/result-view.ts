import { isRecord, listOf, textOf } from "../../../json.ts";
import { resultPreviewText } from "../../../tools/result-text.ts";
import type { ToolCallBody } from "../../../tools/tool-call-body.ts";
import type { JsonRecord } from "../../../types/chat.ts";
import { frameAddress } from "../../../url/link-checks.ts";
import type { ToolCallSegment } from "../thread/records/segments.ts";

export interface ToolResultView {
  markdownContent?: string;
  /** The tool has written markdown for the reader, beside its result for the agent. */
  isRichMarkdown: boolean;
  embedUrl?: string;
  iconUrl?: string;
  previewText?: string;
  files: JsonRecord[];
  hasFiles: boolean;
}

export type ToolBodyView =
  | { kind: "webSearch" | "childThread" | "plan" | "diff" | "liveSession" | "media" | "none" }
  | { kind: "error"; text: string }
  | { kind: "embed"; url: string }
  | { kind: "markdown"; content: string }
  | { kind: "result"; text: string; command?: string };

export function toolResultView({ meta }: ToolCallSegment, body: ToolCallBody): ToolResultView {
  const markdown = textOf(meta?.markdown);
  const files = listOf(meta?.files).filter(isRecord);
  return {
    markdownContent: markdown || body.truncatedDetail,
    isRichMarkdown: Boolean(markdown),
    embedUrl: frameAddress(textOf(meta?.embedUrl)),
    iconUrl: textOf(meta?.iconUrl),
    previewText: resultPreviewText(body.rawDetail),
    files,
    hasFiles: files.length > 0,
  };
}
