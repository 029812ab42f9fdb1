import { parseRecord } from "../../../../json.ts";
import { normalizeToolInput } from "../../../../tools/tool-input.ts";
import type { JsonRecord } from "../../../../types/chat.ts";
import type { ToolCallSegment } from "../records/segments.ts";

/** Shown as soon as they are whole. */
export const PARTIAL_INPUT_FIELDS = [
  "action",
  "path",
  "source_path",
  "target_path",
  "pattern",
  "container_drive_item_id",
  "encoding",
];
/** Shown while they grow. */
export const STREAMED_BODY_FIELDS = ["content", "editSnippet", "newContent"];

const escapes: Record<string, string> = { n: "\n", t: "\t", r: "\r", b: "\b", f: "\f" };

export function streamedBodyLength({ input }: ToolCallSegment): number {
  const body = STREAMED_BODY_FIELDS.map((field) => input[field]).find(
    (value) => typeof value === "string",
  );
  return body?.length ?? 0;
}

/** Reads the JSON input of a tool call piece by piece, and each character once. */
export class ToolInputReader {
  rawText = "";
  private depth = 0;
  private isComplete = false;
  private firstKey: string | undefined;
  private hasActionKey = false;
  /** The string that was closed last, which a colon makes a key. */
  private lastString = "";
  /** The key whose value comes next, or is being read. */
  private key: string | null = null;
  private openString: string | null = null;
  /** What has come after a backslash. */
  private openEscape: string | null = null;
  private readonly fields: Record<string, string> = {};
  private readonly bodies: Record<string, string> = {};

  push(piece: string) {
    this.rawText += piece;
    for (let at = 0; at < piece.length; at++) {
      const character = piece.charAt(at);
      if (this.openString === null) this.readStructure(character);
      else if (this.openEscape !== null) this.readEscape(this.openEscape + character);
      else if (character === "\\") this.openEscape = "";
      else if (character === '"') this.closeString(this.openString);
      else {
        const start = at;
        while (at + 1 < piece.length && !'"\\'.includes(piece.charAt(at + 1))) at++;
        this.openString += piece.slice(start, at + 1);
      }
    }
    if (this.openString !== null) this.noteBody(this.openString);
  }

  /** What can be told of the input so far, laid over what was known. */
  inputOf({ name, input }: ToolCallSegment): JsonRecord {
    const whole = this.isComplete && parseRecord(this.rawText);
    if (whole) return normalizeToolInput(whole);
    const known: JsonRecord = { ...input, ...this.fields };
    // In the wrapped form the first key is the action.
    if (!this.hasActionKey && this.firstKey && /^[a-z][a-z0-9_]*$/.test(this.firstKey)) {
      known.action ??= this.firstKey;
    }
    const writesBody =
      (name === "fs" && known.action === "write") ||
      (name === "skill" && known.action === "create");
    return writesBody ? Object.assign(known, this.bodies) : known;
  }

  private readStructure(character: string) {
    if (character === '"') this.openString = "";
    else if (character === ":") {
      this.key = this.lastString;
      this.firstKey ??= this.key;
      this.hasActionKey ||= this.key === "action";
    } else if ("{[,]}".includes(character)) {
      this.key = null;
      if (character !== ",") this.depth += "{[".includes(character) ? 1 : -1;
      this.isComplete = this.depth === 0;
    }
  }

  private readEscape(sequence: string) {
    const isUnicode = sequence.startsWith("u");
    this.openEscape = isUnicode && sequence.length < 5 ? sequence : null;
    if (this.openEscape !== null) return;
    this.openString += isUnicode
      ? String.fromCharCode(Number.parseInt(sequence.slice(1), 16))
      : (escapes[sequence] ?? sequence);
  }

  private closeString(text: string) {
    this.noteBody(text);
    if (text && this.key && PARTIAL_INPUT_FIELDS.includes(this.key)) this.fields[this.key] ??= text;
    this.lastString = text;
    this.openString = null;
  }

  private noteBody(text: string) {
    if (this.key && STREAMED_BODY_FIELDS.includes(this.key)) this.bodies[this.key] = text;
  }
}
