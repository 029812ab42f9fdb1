import type { AnswerPiece } from "./answer-pieces.ts";

const opening = "<think>";
const closing = "</think>";

/** Tells thoughts from text where an endpoint leaves both in one, as those of local models do: thoughts come first. */
export class WrittenThoughts {
  private part: "start" | "thinking" | "text" = "start";
  /** What may be the beginning of a tag. */
  private held = "";

  read(piece: AnswerPiece): AnswerPiece[] {
    // Some count with each piece, also in the middle of a tag.
    if (piece.kind === "usage") return [piece];
    if (piece.kind !== "text") return [...this.end(), piece];
    this.held += piece.text;
    if (this.part === "start") {
      const text = this.held.trimStart();
      if (opening.startsWith(text)) return [];
      this.part = text.startsWith(opening) ? "thinking" : "text";
      if (this.part === "thinking") this.held = text.slice(opening.length);
    }
    if (this.part === "text") return this.end();
    const [thought = "", ...rest] = this.held.split(closing);
    if (rest.length > 0) {
      this.held = rest.join(closing).trimStart();
      this.part = "text";
      return [...piecesWith("thinking", thought), ...this.end()];
    }
    const heldLength = tagLengthAtEnd(thought);
    this.held = thought.slice(thought.length - heldLength);
    return piecesWith("thinking", thought.slice(0, thought.length - heldLength));
  }

  /** What was held back is no tag. */
  end(): AnswerPiece[] {
    const text = this.held;
    this.held = "";
    return piecesWith(this.part === "thinking" ? "thinking" : "text", text);
  }
}

function piecesWith(kind: "thinking" | "text", text: string): AnswerPiece[] {
  return text ? [{ kind, text }] : [];
}

/** How much of the closing tag a text ends with. */
function tagLengthAtEnd(text: string): number {
  let length = closing.length - 1;
  while (!text.endsWith(closing.slice(0, length))) length--;
  return length;
}
