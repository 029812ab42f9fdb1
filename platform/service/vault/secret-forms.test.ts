import { expect, test } from "vitest";
import { formsOfSecret, markForms } from "./secret-forms.ts";

const value = "pa$$/wörd+42 end";
const without = (secret: string, text: string, mark = "") =>
  markForms(text, formsOfSecret(secret), mark);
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
  const left = without(value, text);
  for (const form of [value, encodeURIComponent(value)]) expect(left).not.toContain(form);
  // Nothing but what stands around it, and the letters that it shares with that.
  expect(left).not.toBe(text);
  expect(Buffer.from(left, "base64").toString()).not.toContain("wörd");
});

test("of a long value in broken lines nothing is left", () => {
  const long = Array.from({ length: 6000 }, (_, index) =>
    String.fromCharCode(33 + (index % 94) * 7),
  ).join("");
  for (const text of [long, encodeURIComponent(long), base64(long)]) {
    expect(without(long, text.replace(/.{76}/g, "$&\n"))).toMatch(/^\S?=*$/);
  }
});

test("each line of a key is found, and no ordinary text", () => {
  const key = "-----BEGIN KEY-----\nMIIEvQIBADANBg\nkqhkiG9w0BAQ\n-----END KEY-----";
  expect(without(key, "see kqhkiG9w0BAQ here", "…")).toBe("see … here");
  expect(without(key, "a key for the door", "…")).toBe("a key for the door");
});

test("the lines that many files have are no secrets, unless they have a password", () => {
  const open = `-----BEGIN KEY-----
[default]
PORT=8080
apiVersion: v1
users:
    password:
"debug": true,
      },`;
  const secret = `DB_PASSWORD=sunshine
pin: 4711
HOST=db-7.example.com
"id": "a81f"`;
  expect(without(`${open}\n${secret}`, `${secret}\n#\n${open}`, "…")).toBe(
    `…\n…\n…\n…\n#\n${open}`,
  );
});

test("a short number is found where it stands by itself, and no measured value loses its digits", () => {
  const values = "0.4711\t1.247114e-3\t4711.5\n34\t711";
  expect(without("4711", `${values}\npin4711, -p 4711. a,4711,12`, "…")).toBe(
    `${values}\npin…, -p …. a,…,12`,
  );
  const withCommas = "0,4711 eV; -4711,5\t3,4711.\n4,711.50 $\nRent 4,711\nGap 0,4711";
  expect(without("4711", `${withCommas}\n17,4711\n[17,4711]\nRoom 12,4711`, "…")).toBe(
    `${withCommas}\n17,…\n[17,…]\nRoom 12,…`,
  );
  expect(without("711", withCommas, "…")).toBe(withCommas);
  expect(without("47  11", "47 11, 4711, 47 114", "…")).toBe("…, …, 47 114");
  const numbers = "+49 171 2345678, invoice 1234560021";
  expect(without("123456", `${numbers}, gate 123456, 123 456`, "…")).toBe(`${numbers}, gate …, …`);
});

test("a name that a password is made of can be read, and no code that is shown in groups", () => {
  const plan = "# Summer Gala 2027\n";
  expect(without("SummerGala2027", `${plan}#SummerGala2027 Summer\nGala2027`, "…")).toBe(
    `${plan}#… …`,
  );
  expect(without("Summer Gala 2027", plan, "…")).toBe("# …\n");
  expect(without("abcdefghijklmnop", "abcd efgh ijkl mnop", "…")).toBe("…");
  expect(without("4111111111111111", "4111 1111 1111 1111", "…")).toBe("…");
});
