/*
 * Checks how the draft of a secret's fields turns typed text into what is stored. The tests fill
 * fields by key, then compare the payload, metadata and field list that read gives, or its error.
 * They cover free keys, clashing and blank names, changes of kind, and drafts begun from stored
 * values.
 */
import { expect, test } from "vitest";
import type { SecretField } from "../../../types/secret.ts";
import { SecretFieldsDraft } from "./secret-fields-draft.ts";

/**
 * Fields without an entry in texts are not touched, so a preset among them keeps its null and is
 * left out of the result. An empty string does count as typed.
 */
function typeInto(draft: SecretFieldsDraft, texts: Record<string, string>) {
  const fields = [...draft.presetFields.map(({ field }) => field), ...draft.addedFields];
  for (const field of fields) {
    const text = texts[field.key];
    if (text !== undefined) field.setValue(text);
  }
}

function stored(draft: SecretFieldsDraft) {
  const read = draft.read();
  return read.ok ? read.value : read.error;
}

const field = (key: string, source: SecretField["source"], type: SecretField["type"]) => ({
  key,
  source,
  type,
});

test("gives added fields keys that are free, and stores what was typed into each", () => {
  const draft = new SecretFieldsDraft("login");
  for (const type of ["password", "password", "date"] as const) draft.addField(type);
  // The preset already holds the key "password", so the two added ones get "password_2" and
  // "password_3". The last is stored although empty, because it has a name.
  typeInto(draft, { password: "one", password_2: "two", password_3: "", date: "2026-04-22" });
  expect(stored(draft)).toEqual({
    payload: { password: "one", password_2: "two", password_3: "" },
    metadata: { date: "2026-04-22" },
    fields: [
      field("password", "payload", "password"),
      field("password_2", "payload", "password"),
      field("password_3", "payload", "password"),
      field("date", "metadata", "date"),
    ],
  });
});

test("refuses two fields with one name, and loses no value for want of a name", () => {
  const draft = new SecretFieldsDraft("login");
  const note = draft.addField("note");
  typeInto(draft, { password: "one", note: "two" });
  // Names are trimmed before they are compared, so this one clashes with the preset.
  note.setKey(" password ");
  expect(stored(draft)).toContain('"password"');
  // A blank name with a value falls back to the key that a new note would get, "note". Once the
  // value is empty too, the field is dropped.
  note.setKey(" ");
  expect(stored(draft)).toMatchObject({ payload: { password: "one", note: "two" } });
  note.setValue("");
  expect(stored(draft)).toMatchObject({ payload: { password: "one" }, metadata: null });
});

test("keeps what was typed while the kind changes", () => {
  const draft = new SecretFieldsDraft("login");
  draft.addField("note");
  typeInto(draft, { password: "one", note: "two" });
  draft.setKind("custom");
  // Custom secrets have their own list of added fields; the other kinds share one, which is why
  // the note is back under "api_key".
  expect(draft.addedFields).toHaveLength(0);
  expect(draft.hasText).toBe(true);
  draft.setKind("api_key");
  expect(stored(draft)).toMatchObject({ payload: { note: "two" } });
  draft.setKind("login");
  expect(stored(draft)).toMatchObject({ payload: { password: "one", note: "two" } });
});

test("begins with all that is stored, wherever that lies", () => {
  const fields = [
    field("url", "metadata", "url"),
    field("password", "payload", "password"),
    field("Pin", "payload", "secret"),
    field("until", "metadata", "date"),
  ];
  // "Pin" and "until" are no presets of a login and so become added fields, after the presets. The
  // order counts, as toEqual compares the lists in sequence.
  const secret = {
    payload: { password: "one", Pin: "1234" },
    metadata: { url: "https://example.com", until: "2027" },
    fields,
  };
  expect(stored(new SecretFieldsDraft("login", secret))).toEqual(secret);
  expect(stored(new SecretFieldsDraft("custom", secret))).toEqual(secret);
});

test("offers a first field only for a custom secret that is stored without any", () => {
  const keysOf = (draft: SecretFieldsDraft) => draft.addedFields.map(({ key }) => key);
  expect(keysOf(new SecretFieldsDraft("custom"))).toEqual([]);
  // An empty payload still counts as stored, unlike one that is not given.
  expect(keysOf(new SecretFieldsDraft("custom", { payload: {}, fields: [] }))).toEqual(["text"]);
});
