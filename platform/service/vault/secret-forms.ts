/** Shorter pieces stand in ordinary texts by chance. */
const minPiece = 6;

/** Finds a value in a text, also as base64, in an address or in JSON, and where a program has broken the lines. */
export function patternOfSecret(value: string): RegExp | null {
  // Of a key of several lines each is a secret.
  const pieces = [value, ...value.split(/\r?\n/).filter((line) => line.length >= minPiece)];
  const forms = pieces.flatMap((piece) => [
    piece,
    JSON.stringify(piece).slice(1, -1),
    encodeURIComponent(piece),
    encodeURI(piece),
    new URLSearchParams([["", piece]]).toString().slice(1),
    ...(piece.length >= minPiece ? base64Forms(piece) : []),
    ...(piece.length >= minPiece ? [Buffer.from(piece).toString("hex")] : []),
  ]);
  const patterns = [...new Set(forms)]
    .filter((form) => form.trim())
    .sort((a, b) => b.length - a.length)
    .map((form) => [...form.trim()].map(patternOfLetter).join("\\s*"));
  return patterns.length > 0 ? new RegExp(patterns.join("|"), "gu") : null;
}

/** Three letters become four signs, so it looks different behind one letter, or two: as in "user:password". */
function base64Forms(value: string): string[] {
  return [0, 1, 2].flatMap((before) => {
    const bytes = Buffer.concat([Buffer.alloc(before), Buffer.from(value)]);
    const start = Math.ceil((before * 8) / 6);
    const end = Math.floor((bytes.length * 8) / 6);
    return [bytes.toString("base64"), bytes.toString("base64url")].map((text) =>
      text.slice(start, end),
    );
  });
}

function patternOfLetter(letter: string): string {
  return /\s/.test(letter) ? "\\s" : letter.replace(/[\\^$.*+?()[\]{}|/]/, "\\$&");
}
