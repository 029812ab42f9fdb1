import { parseUrl } from "../../../url/own-addresses.ts";

const base32 = "ABCDEFGHIJKLMNOPQRSTUVWXYZ234567";

/** By their names in addresses. */
const hashes: Record<string, string> = { SHA1: "SHA-1", SHA256: "SHA-256", SHA512: "SHA-512" };

export interface TotpCode {
  code: string;
  /** The seconds for which it is still good. */
  remaining: number;
  period: number;
}

/**
 * The one-time code that an authenticator shows for this secret: a key, or the address behind the picture with which
 * sites hand one out. Fails when the secret is neither.
 */
export async function generateTotpCode(secret: string, now = Date.now()): Promise<TotpCode> {
  const { key, hash, digits, period } = readSecret(secret);
  const seconds = Math.floor(now / 1000);
  const counter = new DataView(new ArrayBuffer(8));
  counter.setUint32(4, Math.floor(seconds / period));

  const algorithm = { name: "HMAC", hash };
  const hmacKey = await crypto.subtle.importKey("raw", key, algorithm, false, ["sign"]);
  const signed = new DataView(await crypto.subtle.sign("HMAC", hmacKey, counter));
  const offset = signed.getUint8(signed.byteLength - 1) & 0xf;
  const number = (signed.getUint32(offset) & 0x7fffffff) % 10 ** digits;
  const code = String(number).padStart(digits, "0");
  return { code, remaining: period - (seconds % period), period };
}

function readSecret(secret: string) {
  const url = parseUrl(secret.trim());
  if (url?.protocol !== "otpauth:") {
    return { key: bytesOf(secret), hash: "SHA-1", digits: 6, period: 30 };
  }
  const field = (name: string, otherwise: string) => url.searchParams.get(name) || otherwise;
  const hash = hashes[field("algorithm", "SHA1").toUpperCase()];
  const [digits, period] = [Number(field("digits", "6")), Number(field("period", "30"))];
  const isKnown =
    /^otpauth:\/\/totp\//i.test(url.href) && hash && digits >= 1 && digits <= 10 && period >= 1;
  if (!isKnown) throw new Error("These codes can't be made here");
  return { key: bytesOf(field("secret", "")), hash, digits, period };
}

/** Reads Base32 as people copy it: in groups, in small letters, with or without its end. */
function bytesOf(key: string): Uint8Array<ArrayBuffer> {
  const bytes: number[] = [];
  let bits = 0;
  let bitCount = 0;
  for (const character of key.toUpperCase().replace(/[\s=-]/g, "")) {
    const value = base32.indexOf(character);
    if (value < 0) throw new Error("This is no key");
    bits = ((bits << 5) | value) & 0xfff;
    bitCount += 5;
    if (bitCount < 8) continue;
    bitCount -= 8;
    bytes.push((bits >> bitCount) & 0xff);
  }
  return new Uint8Array(bytes);
}
