import { plainTextOf, type ThreadMessage } from "../../records/messages.ts";
import type { Segment } from "../../records/segments.ts";

const promptMessages = 6;
const promptChars = 1500;

/**
 * What "Copy" gives: the words of a message, without its thoughts and calls. Between these, models often write a line
 * end alone.
 */
export function transcriptToText(segments: readonly Segment[]): string {
  return segments
    .map((segment) => (segment.type === "text" ? segment.content : ""))
    .filter((text) => text.trim())
    .join("\n\n");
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
