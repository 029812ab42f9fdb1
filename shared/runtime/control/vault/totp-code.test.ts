import { expect, test } from "vitest";
import { generateTotpCode } from "./totp-code.ts";

/** The key "12345678901234567890", whose codes the standard lists. */
const secret = "GEZDGNBVGY3TQOJQGEZDGNBVGY3TQOJQ";

test.each([
  [59, "287082", 1],
  [1111111109, "081804", 1],
  [1111111111, "050471", 29],
  [1234567890, "005924", 30],
  [20000000000, "353130", 10],
])("shows at second %d the code of any authenticator", async (second, code, remaining) => {
  expect(await generateTotpCode(secret, second * 1000 + 999)).toEqual({
    code,
    remaining,
    period: 30,
  });
});

/** Keys of the standard for the longer hashes. */
const longKey = (length: number) => secret.repeat(2).slice(0, Math.ceil((length * 8) / 5));

test.each([
  ["gezd gnbv-gy3t qojq gezd gnbv gy3t qojq ====", "287082"],
  [`otpauth://totp/Shop:anna?secret=${secret}&issuer=Shop`, "287082"],
  [` otpauth://totp/Shop?secret=${secret.toLowerCase()}&digits=8&period=30`, "94287082"],
  [`otpauth://totp/Shop?secret=${longKey(32)}&digits=8&algorithm=SHA256`, "46119246"],
])("reads a secret as it was copied: %s", async (copied, code) => {
  expect((await generateTotpCode(copied, 59_000)).code).toBe(code);
});

test.each([
  "= 1 =",
  "",
  "My password!",
  `${secret}0`,
  `otpauth://hotp/Shop?secret=${secret}&counter=1`,
  "otpauth://totp/Shop",
  `https://shop.example/?secret=${secret}`,
])("shows nothing for what holds no key: %s", async (text) => {
  await expect(generateTotpCode(text)).rejects.toThrow();
});
