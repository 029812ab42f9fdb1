import { expect, test } from "vitest";
import { patternOfSecret } from "./secret-forms.ts";

const value = "pa$$/wörd+42 end";
const base64 = (text: string) => Buffer.from(text).toString("base64");

test.each([
  value,
  JSON.stringify({ value: `"${value}"` }),
  encodeURIComponent(value),
  `q=${new URLSearchParams({ value })}&x`,
  base64(value),
  base64(`u:${value}`),
  base64(`me:${value}!`),
  Buffer.from(`user:${value}`).toString("base64url"),
  base64(value.padStart(90, "x")).replace(/.{76}/g, "$&\n"),
  Buffer.from(value).toString("hex"),
  `${value.slice(0, 6)}\n${value.slice(6)}`,
])("a secret is found in %j", (text) => {
  const left = text.replace(patternOfSecret(value) as RegExp, "");
  for (const form of [value, encodeURIComponent(value)]) expect(left).not.toContain(form);
  // Nothing but what stands around it, and the letters that it shares with that.
  expect(left).not.toBe(text);
  expect(Buffer.from(left, "base64").toString()).not.toContain("wörd");
});

test("each line of a key is found, and no ordinary text", () => {
  const key = "-----BEGIN KEY-----\nMIIEvQIBADANBg\nkqhkiG9w0BAQ\n-----END KEY-----";
  const pattern = patternOfSecret(key) as RegExp;
  expect("see kqhkiG9w0BAQ here".replace(pattern, "…")).toBe("see … here");
  expect("a key for the door".replace(pattern, "…")).toBe("a key for the door");
});
