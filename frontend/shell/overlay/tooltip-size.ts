/*
 * Guesses how large a tooltip will be from counts of letters, for as long as no measured size
 * exists. A spec with both a content key and props is sized as a card of title, subtitle and meta;
 * otherwise the lines of its text and its shortcut decide. Both ways work with fixed widths per
 * letter and clamp the width between limits.
 */
import type { Size } from "#platform/desktop/contract.ts";
import type { TooltipPanel } from "#shared/types/overlay.ts";

const plain = { lineHeight: 16, charWidth: 6.4, minWidth: 32, maxWidth: 344, padding: [16, 10] };
const rich = { charWidth: 6.8, minLetters: 12, maxWidth: 320 };

/** What a tooltip may measure. Until its page tells, the view has this size. */
export function estimateTooltipSize(spec: TooltipPanel): Size {
  const { contentKey, contentProps, text = "", shortcut = "" } = spec;
  if (contentKey && contentProps) return estimateRichTooltip(contentProps);

  // An empty line counts as one letter, so that it still takes a row.
  const lines = text.split("\n").map((line) => Math.max(1, line.length) * plain.charWidth);
  const keys = shortcut ? shortcut.length * 6 + 22 : 0;
  const width = clamp(Math.max(...lines) + keys, plain.minWidth, plain.maxWidth);
  // One line of 120 letters is 768 wide, and 768 / 344 rounds up to 3 rows: 3 * 16 + 10 gives a
  // height of 58.
  const rows = lines.reduce((sum, line) => sum + Math.ceil(line / plain.maxWidth), 0);
  const [across = 0, down = 0] = plain.padding;
  return { width: Math.ceil(width + across), height: rows * plain.lineHeight + down };
}

function estimateRichTooltip(fields: Record<string, unknown>): Size {
  const lines = ["title", "subtitle", "meta"].map((name) => String(fields[name] ?? ""));
  const [, subtitle, meta] = lines;
  const hasPicture = Boolean(fields.snapshotUri);
  const letters = Math.max(rich.minLetters, ...lines.map(({ length }) => length));
  const width = clamp(letters * rich.charWidth, hasPicture ? 240 : 180, rich.maxWidth);
  const height = 24 + (subtitle ? 18 : 0) + (meta ? 16 : 0) + (hasPicture ? 160 : 0);
  return { width: Math.ceil(width), height };
}

function clamp(value: number, min: number, max: number): number {
  return Math.max(min, Math.min(max, value));
}
