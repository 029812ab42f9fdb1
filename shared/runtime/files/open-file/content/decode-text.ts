/** In UTF-16 units. An editor with a longer text would not answer any more. */
export const maxTextLength = 10_000_000;

/** In UTF-8 no unit takes more than three bytes, so a longer file is too long whatever it holds. */
const maxTextBytes = 3 * maxTextLength;

export type DecodedText =
  { kind: "text"; text: string; isUtf8: boolean } | { kind: "binary" } | { kind: "huge" };

/** No text has them, but for that of a terminal, which has escapes. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: these are what tells it.
const binaryCharacters = /[\0-\x06\x0e-\x1a]/;

/** Reads no more of an answer than it takes to know that it can't be shown. */
export async function readTextBody(
  response: Response,
  maxBytes = maxTextBytes,
): Promise<DecodedText> {
  const reader = response.body?.getReader();
  if (!reader) return decodeText(new Uint8Array());
  let length = Number(response.headers.get("Content-Length") ?? 0);
  const pieces: Uint8Array[] = [];
  for (let read = 0; length <= maxBytes; length = Math.max(length, read)) {
    const { done, value } = await reader.read();
    if (done) return decodeText(new Uint8Array(await new Blob(pieces as BlobPart[]).arrayBuffer()));
    pieces.push(value);
    read += value.length;
    if (value.includes(0) && !utf16Of(pieces[0] ?? value)) break;
  }
  void reader.cancel().catch(() => {});
  return { kind: length > maxBytes ? "huge" : "binary" };
}

export function decodeText(bytes: Uint8Array): DecodedText {
  const utf16 = utf16Of(bytes);
  if (!utf16 && bytes.includes(0)) return { kind: "binary" };
  const decode = (encoding: string, ignoreBOM = true) =>
    new TextDecoder(encoding, { fatal: true, ignoreBOM }).decode(bytes);
  let decoded: DecodedText;
  try {
    decoded = utf16
      ? { kind: "text", text: decode(utf16, false), isUtf8: false }
      : { kind: "text", text: decode("utf-8"), isUtf8: true };
  } catch {
    decoded = { kind: "text", text: decode("windows-1252"), isUtf8: false };
  }
  if (decoded.text.length > maxTextLength) return { kind: "huge" };
  return !decoded.isUtf8 && binaryCharacters.test(decoded.text) ? { kind: "binary" } : decoded;
}

/** Only a text that begins with its mark is known to be UTF-16. */
function utf16Of([first, second]: Uint8Array): "utf-16le" | "utf-16be" | undefined {
  if (first === 0xff && second === 0xfe) return "utf-16le";
  return first === 0xfe && second === 0xff ? "utf-16be" : undefined;
}
