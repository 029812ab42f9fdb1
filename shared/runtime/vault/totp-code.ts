const period = 30;
const digits = 6;
const base32 = "ABCDEFGHIJKLMNOPQRSTUVWXYZ234567";

export interface TotpCode {
  code: string;
  /** The seconds for which it is still good. */
  remaining: number;
  period: number;
}

/** The one-time code that an authenticator shows for this secret. Fails when the secret holds no key. */
export async function generateTotpCode(secret: string, now = Date.now()): Promise<TotpCode> {
  const seconds = Math.floor(now / 1000);
  const counter = new DataView(new ArrayBuffer(8));
  counter.setUint32(4, Math.floor(seconds / period));

  const algorithm = { name: "HMAC", hash: "SHA-1" };
  const key = await crypto.subtle.importKey("raw", bytesOf(secret), algorithm, false, ["sign"]);
  const hash = new DataView(await crypto.subtle.sign("HMAC", key, counter));
  const offset = hash.getUint8(19) & 0xf;
  const number = (hash.getUint32(offset) & 0x7fffffff) % 10 ** digits;
  const code = String(number).padStart(digits, "0");
  return { code, remaining: period - (seconds % period), period };
}

/** Reads Base32 as people copy it: in groups, in small letters, with or without its end. */
function bytesOf(secret: string): Uint8Array<ArrayBuffer> {
  const bytes: number[] = [];
  let bits = 0;
  let bitCount = 0;
  for (const character of secret.toUpperCase()) {
    const value = base32.indexOf(character);
    if (value < 0) continue;
    bits = ((bits << 5) | value) & 0xfff;
    bitCount += 5;
    if (bitCount < 8) continue;
    bitCount -= 8;
    bytes.push((bits >> bitCount) & 0xff);
  }
  return new Uint8Array(bytes);
}
