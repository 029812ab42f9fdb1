/*
 * Checks `generateTotpCode` at fixed moments and with untidy secrets.
 */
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
  // The extra 999 ms must not count: second 59 still ends the window from 30 to 59, with 1 second
  // left, while 1234567890 begins one and has all 30.
  expect(await generateTotpCode(secret, second * 1000 + 999)).toEqual({
    code,
    remaining,
    period: 30,
  });
});

test("reads a secret as it was copied, and refuses one without a key", async () => {
  const { code } = await generateTotpCode("gezd gnbv-gy3t qojq gezd gnbv gy3t qojq ====", 59_000);
  expect(code).toBe("287082");
  await expect(generateTotpCode("= 1 =")).rejects.toThrow();
});
