import { deterministicUuid } from "#shared/sync/deterministic-uuid.ts";
import type { TextSegmentType } from "#shared/types/chat.ts";
import { officeId } from "../../computers/hosted/office.ts";
import type { UserMessage } from "../rows/message-rows.ts";
import type { TextStep, ToolStep } from "./steps.ts";

export const msPerWord = 50;
export const toolMs = 300;

/** A slip of the finger must not fill the memory of the service. */
export const maxSteps = 10_000;
export const maxPauseMs = 3_600_000;

/** What a script is made from. */
export interface Prompt
  extends Pick<UserMessage, "id" | "threadId" | "spaceId" | "text" | "files"> {
  samplesUrl: string;
}

type Said = TextStep & { text: string };

/** Makes the steps of one script. Its numbers run through the whole reply, so holes and repeats show. */
export class ScriptWriter {
  private lastNumber = 0;

  /** So many further numbers, and nothing else. */
  count(length: number, wordMs = msPerWord): TextStep {
    return { kind: "text", type: "text", text: this.numbers(length), wordMs };
  }

  say(sentence: string, type: TextSegmentType = "text", wordMs = msPerWord): Said {
    return { kind: "text", type, text: `${sentence} ${this.numbers(3)}`, wordMs };
  }

  think(sentence: string): TextStep {
    return this.say(sentence, "thinking");
  }

  numbers(length: number): string {
    return Array.from({ length }, () => ++this.lastNumber).join(" ");
  }
}

export function writeFile(path: string, content: string, more?: Partial<ToolStep>): ToolStep {
  const input = { action: "write", path, content };
  return { kind: "tool", name: "fs", input, result: { content: `Wrote ${path}` }, ...more };
}

export function deleteFile(path: string): ToolStep {
  const input = { action: "delete", path };
  return { kind: "tool", name: "fs", input, result: { content: `Deleted ${path}` } };
}

export function liveSession(messageId: string): ToolStep {
  const row = { sessionId: deterministicUuid("live-session", messageId), protocol: "iframe" };
  return {
    kind: "tool",
    name: "desktop",
    input: { action: "live_session_create", computerId: officeId },
    result: { content: "The live session has started.", row },
  };
}
