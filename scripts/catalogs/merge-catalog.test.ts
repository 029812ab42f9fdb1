/*
 * Merges small German catalogues with made-up texts of the code and compares the po text that
 * comes out. The result of one update is the input of the next, so marks and old texts have to
 * survive being written and read again.
 */
import { expect, test } from "vitest";
import linguiConfig from "../../lingui.config.ts";
import { isMarked, mergeCatalog } from "./merge-catalog.ts";

const { format, sourceLocale } = linguiConfig;
const context = { locale: "de", sourceLocale, filename: "de.po" };

/** Brings a catalogue up to date with the texts of the code, each after its file. */
async function update(source: string, ...texts: [file: string, message: string][]) {
  // The texts become po entries without a translation, so that one parser makes the ids of both
  // sides and equal texts meet under the same id.
  const code = texts.map(([file, text]) => `#: ${file}\nmsgid "${text}"\nmsgstr ""`).join("\n\n");
  const merged = mergeCatalog(await read(code), await read(source));
  const updated = await format.serialize(merged, { ...context, existing: source });
  // The header ends at the first blank line and is cut off.
  return updated.slice(updated.indexOf("\n\n") + 2);
}

const read = (source: string) => format.parse(source, context);

test("A reworded text keeps its translation, marked, until a translator takes the mark away", async () => {
  const before = `msgid ""
msgstr ""

#: form.tsx
msgid "Save this file"
msgstr "Datei speichern"

#: form.tsx
msgid "Cancel"
msgstr "Abbrechen"
`;
  // The first two texts share 11 letter pairs of 14 and 12, a likeness of 22 / 26 or about 0.85,
  // where 0.5 is enough within a file. "Cancel" and "Undo" share none, so that translation is
  // dropped.
  const once = await update(before, ["form.tsx", "Save the file"], ["form.tsx", "Undo"]);
  // The note still names the first text afterwards, not the one in between, because the
  // translation was made for the first.
  const twice = await update(once, ["form.tsx", "Save the files"], ["form.tsx", "Undo"]);
  expect(twice).toBe(`# Before: Save this file
#: form.tsx
#, fuzzy
msgid "Save the files"
msgstr "Datei speichern"

#: form.tsx
msgid "Undo"
msgstr ""
`);
  expect(Object.values(await read(twice)).map(isMarked)).toEqual([true, false]);

  const back = await update(twice, ["form.tsx", "Save this file"], ["form.tsx", "Undo"]);
  expect(back).toBe(`#: form.tsx
msgid "Save this file"
msgstr "Datei speichern"

#: form.tsx
msgid "Undo"
msgstr ""
`);

  // Without the flag the text counts as translated, and the merge removes the leftover "Before:"
  // line.
  const seen = await update(twice.replace("#, fuzzy\n", ""), ["form.tsx", "Save the files"]);
  expect(seen).toBe(`#: form.tsx
msgid "Save the files"
msgstr "Datei speichern"
`);
});

test("Texts are ordered by their file, and one that moved to another keeps its translation", async () => {
  const before = `msgid ""
msgstr ""

#: z.tsx
msgid "Open"
msgstr "Öffnen"
`;
  const places: [string, string][] = [
    ["b.tsx", "Close"],
    ["b.tsx", "Add"],
    ["a.tsx", "Open"],
  ];
  const updated = await update(before, ...places);
  expect(updated.match(/msg.*"(.*)"/g)).toEqual([
    'msgid "Open"',
    'msgstr "Öffnen"',
    'msgid "Add"',
    'msgstr ""',
    'msgid "Close"',
    'msgstr ""',
  ]);
});
