import { decodeSigns } from "../../../sync/decode-text.ts";

/** Reads what a command has printed as base64. Each line may be in an encoding of its own, as the sides of a diff are. */
export function decodeOutput(base64: string): string {
  const bytes = Uint8Array.from(atob(base64.replaceAll(/\s/g, "")), (sign) => sign.charCodeAt(0));
  const lines: string[] = [];
  for (let start = 0, end = 0; end >= 0; start = end + 1) {
    end = bytes.indexOf(10, start);
    lines.push(decodeSigns(bytes.subarray(start, end < 0 ? undefined : end)).text);
  }
  return lines.join("\n");
}
