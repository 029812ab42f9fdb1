/** Chrome writes the first half of a key's digest in letters from "a" to "p". */
export function extensionIdOfDigest(hexDigits: string): string {
  const letters = Array.from(hexDigits.slice(0, 32), (digit) =>
    String.fromCharCode(97 + Number.parseInt(digit, 16)),
  );
  return letters.join("");
}
