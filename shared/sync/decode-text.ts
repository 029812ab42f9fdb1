/** In UTF-16 units. An editor with a longer text would not answer any more. */
export const maxTextLength = 10_000_000;

/** In UTF-8 no unit takes more than three bytes, so a longer file is too long whatever it holds. */
export const maxTextBytes = 3 * maxTextLength;

export type DecodedText =
  { kind: "text"; text: string; isUtf8: boolean } | { kind: "binary" } | { kind: "huge" };

/** No text has them, but for that of a terminal, which has escapes, and one from DOS, which ends with Control+Z. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: these are what tells it.
const binaryCharacters = /[\0-\x06\x0e-\x19]/;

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

/** What a text begins with, in so many bytes. */
export async function readTextStart(response: Response, length: number): Promise<string> {
  const reader = response.body?.getReader();
  const pieces: Uint8Array[] = [];
  let read = 0;
  while (reader && read < length) {
    const { done, value } = await reader.read();
    if (done) break;
    pieces.push(value);
    read += value.length;
  }
  void reader?.cancel().catch(() => {});
  const bytes = new Uint8Array(await new Blob(pieces as BlobPart[]).arrayBuffer());
  return decodeSigns(bytes.subarray(0, length), utf16Of(bytes), read < length).text;
}

export function decodeText(bytes: Uint8Array, maxLength = maxTextLength): DecodedText {
  const utf16 = utf16Of(bytes);
  if (!utf16 && bytes.includes(0)) return { kind: "binary" };
  const { text, isUtf8 } = decodeSigns(bytes, utf16);
  if (text.length > maxLength) return { kind: "huge" };
  const isText = isUtf8 || !binaryCharacters.test(text);
  return isText ? { kind: "text", text, isUtf8 } : { kind: "binary" };
}

/**
 * What is not in the encoding comes from an older program. UTF-8 keeps its mark, with which it is written back. What is not
 * whole may end within a letter. The answer has the encoding that the text is in.
 */
export function decodeSigns(
  bytes: Uint8Array,
  encoding = "utf-8",
  isWhole = true,
): { text: string; isUtf8: boolean; encoding: string } {
  const isUtf8 = encoding === "utf-8";
  try {
    const decoder = new TextDecoder(encoding, { fatal: true, ignoreBOM: isUtf8 });
    return { text: decoder.decode(bytes, { stream: !isWhole }), isUtf8, encoding };
  } catch {
    if (isUtf8) {
      // A program that writes it may be in the middle of a letter, or was ended there, and the next one went on behind that.
      const text = new TextDecoder(encoding, { ignoreBOM: true }).decode(bytes, { stream: true });
      const letters = text.replace(/[\0-\x7f]+/g, "");
      // Those of an older program are hardly ever one of UTF-8 by chance.
      const soundCount = letters.replaceAll("\ufffd", "").length;
      if (soundCount > letters.length / 2) return { text, isUtf8: false, encoding };
    }
    const older = olderEncodingNamedIn(bytes) ?? guessedEncoding(bytes.subarray(0, 100_000));
    return { text: decodeAs(bytes, older), isUtf8: false, encoding: older };
  }
}

/** What a web page or XML says of its own encoding; empty where it says nothing. */
export function encodingNamedIn(bytes: Uint8Array): string {
  const start = decodeAs(bytes.subarray(0, 2000), "windows-1252");
  const name = /<(?:meta|\?xml)\b[^>]*(?:charset|encoding)\s*=\s*["']?([\w-]+)/i;
  return name.exec(start)?.[1] ?? "";
}

/** Many a page says UTF-8 and isn't, and one in UTF-16 could not say so in letters of one byte. */
function olderEncodingNamedIn(bytes: Uint8Array): string | undefined {
  try {
    const { encoding } = new TextDecoder(encodingNamedIn(bytes));
    return encoding.startsWith("utf-") ? undefined : encoding;
  } catch {
    return undefined;
  }
}

/** Asked for a whole text, Node.js takes Windows-1252 for Latin-1, which has no "€". */
export function decodeAs(bytes: Uint8Array, encoding: string): string {
  return new TextDecoder(encoding).decode(bytes, { stream: true });
}

/**
 * Taken for Windows-1252, other alphabets are words of accented letters alone. Hebrew has its yod as often as "é" then,
 * Arabic its alef as "Ç", and of Russian six letters are nearly half, "о" among them. A list of accented letters, as in a
 * program, has no blanks, or not these.
 */
function guessedEncoding(bytes: Uint8Array): string {
  const latin = "windows-1252";
  const text = decodeAs(bytes, latin);
  const words = text.match(/(?<![a-zÀ-ÿ])[À-ÿ]{2,}(?![a-zÀ-ÿ])/gi)?.join("") ?? "";
  const share = (letters: RegExp) => (words.match(letters)?.length ?? 0) / words.length;
  const isMostOfIt = words.length > 0.6 * text.replace(/[\s -~]+/g, "").length;
  if (words.length < 20 || !isMostOfIt || !/[À-ÿ]{2} [À-ÿ]{2}/.test(text)) return latin;
  if (share(/é/g) > 0.05 && share(/[à-úÎ×Øýþ]/g) > 0.99) return "windows-1255";
  if (words.includes("î") && share(/[àåèíîò]/g) > 0.35) return "windows-1251";
  return share(/Ç/g) > 0.05 && share(/[áãäæ]/g) > 0.05 ? "windows-1256" : latin;
}

/** Only a text that begins with its mark is known to be UTF-16. */
function utf16Of([first, second]: Uint8Array): "utf-16le" | "utf-16be" | undefined {
  if (first === 0xff && second === 0xfe) return "utf-16le";
  return first === 0xfe && second === 0xff ? "utf-16be" : undefined;
}
