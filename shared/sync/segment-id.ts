/**
 * The id of a message's segment, which client and service both arrive at. Only the first byte differs
 * from the message's id, so the ids repeat after 256 segments.
 */
export function deriveSegmentId(messageId: string, index: number): string {
  const digits = messageId.replaceAll("-", "");
  const firstByte = Number.parseInt(digits.slice(0, 2), 16) ^ ((index + 1) & 255);
  return [
    firstByte.toString(16).padStart(2, "0") + digits.slice(2, 8),
    digits.slice(8, 12),
    digits.slice(12, 16),
    digits.slice(16, 20),
    digits.slice(20),
  ].join("-");
}
