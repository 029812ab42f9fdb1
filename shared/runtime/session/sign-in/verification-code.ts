import { plainDigits } from "../../../plain-digits.ts";

const codeLength = 6;

/** What counts of a typed or pasted text: mails put dashes and words around the digits. */
export function sanitizeVerificationCode(text: string): string {
  return plainDigits(text).replace(/\D/g, "").slice(0, codeLength);
}
