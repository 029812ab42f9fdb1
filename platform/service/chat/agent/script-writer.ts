import type { TextSegmentType } from "#shared/types/chat.ts";
import type { TextStep, ToolStep } from "./steps.ts";

export const WORD_MS = 50;

/** Makes the steps of one script. Its numbers run through the whole reply, so holes and repeats show. */
export class ScriptWriter {
  private lastNumber = 0;

  /** So many further numbers, and nothing else. */
  count(length: number, wordMs = WORD_MS): TextStep {
    return { kind: "text", type: "text", text: this.numbers(length), wordMs };
  }

  say(sentence: string, type: TextSegmentType = "text", wordMs = WORD_MS): TextStep {
    return { kind: "text", type, text: `${sentence} ${this.numbers(3)}`, wordMs };
  }

  think(sentence: string): TextStep {
    return this.say(sentence, "thinking");
  }

  private numbers(length: number): string {
    return Array.from({ length }, () => ++this.lastNumber).join(" ");
  }
}

export function writeFile(path: string, content: string, more?: Partial<ToolStep>): ToolStep {
  const input = { action: "write", path, content };
  return { kind: "tool", name: "fs", input, result: { content: `Wrote ${path}` }, ...more };
}
