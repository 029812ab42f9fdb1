import { expect, test } from "vitest";
import { autofillFieldTypes, parseSecretFields } from "../../../types/secret.ts";
import {
  humanizeFieldKey,
  isPlainShownSecretField,
  newSecretField,
  templateField,
} from "./field-types.ts";
import { addableFieldTypes, presetFieldsOf, secretKindLabel } from "./secret-kinds.ts";
import { SecretRecord } from "./secret-record.ts";

test("a new field gets a key that none of the others has", () => {
  const add = (...keys: string[]) => newSecretField("username", keys).key;
  expect([add(), add("Username", "url"), add("username", "username_2")]).toEqual([
    "username",
    "username_2",
    "username_3",
  ]);
  expect(newSecretField("date", []).source).toBe("metadata");
  expect(templateField("given-name").key).toBe("first_name");
});

test("every type of field can be added but a birthday, and none to a connection", () => {
  const offered = new Set(addableFieldTypes("login"));
  expect(autofillFieldTypes.filter((type) => !offered.has(type))).toEqual(["birthday"]);
  expect(addableFieldTypes("app_credential")).toEqual([]);
});

test.each([
  ["secret", "payload", "api_key", false],
  ["secret", "metadata", "api_key", true],
  ["secret", "payload", "url_2", true],
  ["secret", "payload", "URL", false],
  ["text", "payload", "value", true],
  ["totp-secret", "payload", "totp_secret", false],
] as const)("a %s in the %s under %s is shown in clear: %s", (type, source, key, isShown) => {
  expect(isPlainShownSecretField({ type, source, key })).toBe(isShown);
});

test("keys and unknown kinds become labels", () => {
  expect(["totp_secret", "apiKey", "url_2"].map(humanizeFieldKey)).toEqual([
    "Totp Secret",
    "Api Key",
    "Url 2",
  ]);
  expect([secretKindLabel("api_key"), secretKindLabel("ssh_key")]).toEqual(["API key", "Ssh Key"]);
  expect(secretKindLabel("login", "database")).toBe("Database credential");
});

const note = { key: "note", source: "payload", type: "note" };

test.each([
  ["its own", JSON.stringify([note]), [note]],
  ["those of its kind without own ones", "[]", null],
  ["those of its kind with a broken one", JSON.stringify([note, { ...note, type: "x" }]), null],
  ["those of its kind with broken JSON", "[{", null],
])("a login shows %s", (_, fields, shown) => {
  const secret = new SecretRecord({ id: "a", type: "login", fields, metadata: "[1]" });
  const keys = secret.shownFields(null).map(({ key }) => key);
  expect(keys).toEqual((shown ?? presetFieldsOf("login")).map(({ key }) => key));
  expect(secret.metadata).toBeNull();
});

test("a free secret without a list shows what its payload has", () => {
  const secret = new SecretRecord({ id: "a", type: "future", body_mode: "future", fields: null });
  expect([secret.kind, secret.bodyMode, secret.shownFields(null)]).toEqual([
    "custom",
    "fields",
    [],
  ]);
  expect(secret.shownFields({ pin: "1" })).toEqual([
    { key: "pin", source: "payload", type: "text" },
  ]);
  expect(parseSecretFields('{"key":"a"}')).toBeUndefined();
});
