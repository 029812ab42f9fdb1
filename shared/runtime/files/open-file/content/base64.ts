/**
 * Converts between base64 and bytes, blobs or text, by way of strings that hold one character per
 * byte.
 */
export function blobOfBase64(base64: string): Blob {
  return new Blob([bytesOfBase64(base64)]);
}

export function bytesOfBase64(base64: string): Uint8Array<ArrayBuffer> {
  const signs = atob(base64);
  const bytes = new Uint8Array(signs.length);
  // `Uint8Array.from` takes seconds for a large file.
  for (let at = 0; at < signs.length; at++) bytes[at] = signs.charCodeAt(at);
  return bytes;
}

export function base64OfText(text: string): string {
  // `btoa` throws on characters above 255, so text becomes UTF-8 first: "€" goes in as three
  // bytes.
  return base64OfBytes(new TextEncoder().encode(text));
}

export function base64OfBytes(bytes: Uint8Array): string {
  let signs = "";
  for (const byte of bytes) signs += String.fromCharCode(byte);
  return btoa(signs);
}
