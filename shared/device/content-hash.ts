import { createHash } from "node:crypto";

/** By it two programs tell whether they speak of the same content of a file. Null where no file lies. */
export function contentHash(content: Uint8Array | null): string | null {
  return content && createHash("sha256").update(content).digest("hex");
}
