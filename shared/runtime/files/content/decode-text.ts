/** In UTF-16 units. An editor with a longer text would not answer any more. */
export const MAX_TEXT_LENGTH = 10_000_000;

/** In UTF-8 no unit takes more than three bytes, so a longer file is too long whatever it holds. */
const MAX_TEXT_BYTES = 3 * MAX_TEXT_LENGTH;

export type DecodedText =
  | { kind: "text"; text: string; isUtf8: boolean }
  /** With a byte 0 it is no text. */
  | { kind: "binary" }
  | { kind: "huge" };

/** Reads no more of an answer than it takes to know that it can't be shown. */
export async function readTextBody(
  response: Response,
  maxBytes = MAX_TEXT_BYTES,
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
    if (value.includes(0)) break;
  }
  void reader.cancel().catch(() => {});
  return { kind: length > maxBytes ? "huge" : "binary" };
}

export function decodeText(bytes: Uint8Array): DecodedText {
  if (bytes.includes(0)) return { kind: "binary" };
  const decode = (encoding: string) =>
    new TextDecoder(encoding, { fatal: true, ignoreBOM: true }).decode(bytes);
  let decoded: DecodedText;
  try {
    decoded = { kind: "text", text: decode("utf-8"), isUtf8: true };
  } catch {
    decoded = { kind: "text", text: decode("windows-1252"), isUtf8: false };
  }
  return decoded.text.length > MAX_TEXT_LENGTH ? { kind: "huge" } : decoded;
}
