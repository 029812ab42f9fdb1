import { t } from "@lingui/core/macro";
import { truncateLabel } from "../../../../../tools/label-text.ts";
import { capitalized } from "../../../models/model-ids.ts";
import { plainTextOf, type ThreadMessage } from "../../records/messages.ts";
import { isToolCall, type Segment, type ToolCallSegment } from "../../records/segments.ts";

const copiedInputKeys = 4;
const copiedInputChars = 200;
const copiedResultChars = 300;
const promptMessages = 6;
const promptChars = 1500;

/** What "Copy" gives: the words of a message and a sketch of its calls, without its thoughts. */
export function transcriptToText(segments: readonly Segment[]): string {
  return segments
    .map((segment) => {
      if (isToolCall(segment)) return toolCallToText(segment);
      return segment.type === "text" ? segment.content : "";
    })
    .filter(Boolean)
    .join("\n\n");
}

function toolCallToText({ name, input, status, errorText, result }: ToolCallSegment): string {
  const lines = [`[${capitalized(name.replaceAll("_", " "))}]`];
  for (const [key, value] of Object.entries(input).slice(0, copiedInputKeys)) {
    if (typeof value !== "string" || value.length > copiedInputChars) continue;
    lines.push(`${key}: ${value}`);
  }
  if (status === "error" && errorText) {
    lines.push(t`Error: ${errorText}`);
  } else if (result) {
    const whole = typeof result === "string" ? result : JSON.stringify(result);
    const text = truncateLabel(whole, copiedResultChars);
    lines.push(t`Result: ${text}`);
  }
  return lines.join("\n");
}

/** The end of the conversation, by which the transcription of a voice knows its words. */
export function buildTranscriptionPrompt(
  messages: readonly ThreadMessage[],
  draft = "",
): string | null {
  const line = (speaker: string, text: string) => {
    const words = text.replace(/\s+/g, " ").trim();
    return words && `${speaker}: ${words}`;
  };
  const said = messages.slice(-promptMessages).map((one) => line(one.role, plainTextOf(one)));
  const lines = [...said, line("draft", draft)].filter(Boolean);
  return lines.join("\n").slice(-promptChars).trim() || null;
}
