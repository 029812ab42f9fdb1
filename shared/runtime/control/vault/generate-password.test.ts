import { expect, test } from "vitest";
import { generatePassword } from "./generate-password.ts";

test("has every kind of character in each password, and none that was left out", () => {
  const passwords = Array.from({ length: 200 }, () => generatePassword());
  for (const password of passwords) {
    expect(password).toMatch(/^(?=.*[A-Z])(?=.*[a-z])(?=.*\d)(?=.*[^A-Za-z0-9]).{20}$/);
  }
  expect(new Set(passwords).size).toBe(200);
  // The sets are mixed: no place belongs to one of them.
  expect(new Set(passwords.map(([first]) => first)).size).toBeGreaterThan(26);
  expect(generatePassword({ length: 12, symbols: false, digits: false })).toMatch(/^[A-Za-z]{12}$/);
  expect(generatePassword({ symbols: "-" })).toMatch(/^(?=.*-)[A-Za-z\d-]{20}$/);
});
