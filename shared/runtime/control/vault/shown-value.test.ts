import { expect, test } from "vitest";
import type { SecretField, SecretValues } from "../../../types/secret.ts";
import { MASKED_SECRET_VALUE as hidden, SecretRecord } from "./secret-record.ts";
import { shownValue } from "./shown-value.ts";

const secret = new SecretRecord({ id: "a", metadata: '{"city":"Rome","region":""}' });
const field = (type: SecretField["type"], source: SecretField["source"] = "payload") => ({
  key: type,
  source,
  type,
});
const [city, region] = [field("city", "metadata"), field("region", "metadata")];
const [password, username] = [field("password"), field("username")];

test.each<[string, SecretField, SecretValues | null, boolean, string, boolean]>([
  ["a plain field", city, null, false, "Rome", false],
  ["an empty plain field", region, null, false, "-", false],
  ["a hidden value", password, { password: "p" }, false, hidden, true],
  ["a revealed value", password, { password: "p" }, true, "p", true],
  ["a hidden value that turns out to be empty", password, {}, false, hidden, false],
  ["a harmless value before it is known", username, null, false, "", true],
  ["a harmless value", username, { username: "ada" }, false, "ada", false],
])("shows %s", (_, shown, payload, isRevealed, text, hasActions) => {
  expect(shownValue(shown, secret, payload, isRevealed)).toMatchObject({ text, hasActions });
});
