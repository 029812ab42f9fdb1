/** A file's content as text; fails for what is no UTF-8, such as an image. */
export function decodeSnapshotText(bytes: Uint8Array | null | undefined): string {
  return bytes ? new TextDecoder("utf-8", { fatal: true }).decode(bytes) : "";
}
