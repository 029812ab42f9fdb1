/*
 * Checks that frontmatter is read as far as it can be, and that an edit changes only the field or
 * body it is meant for.
 */
import { expect, test } from "vitest";
import { parseFrontmatter, withBody, withFrontmatterField } from "./frontmatter.ts";

/**
 * Holds what the parser must pass over or undo: a comment, an empty line inside the block, both
 * kinds of quotes, and a colon within a value.
 */
const skill = `---
name: Digest
# Read before each run.
tags: 'daily'

description: "Sums up: the day"
---

Body`;

test("reads the fields and the body of a skill", () => {
  expect(parseFrontmatter(skill)).toEqual({
    hasFrontmatter: true,
    isSupported: true,
    fields: [
      { key: "name", value: "Digest" },
      { key: "tags", value: "daily" },
      { key: "description", value: "Sums up: the day" },
    ],
    body: "Body",
  });
});

// In the first case "- b" is no field, so reading stops after name and the empty tags, though last
// could be read. A block that is never closed, or opens with four dashes, is all body.
test.each([
  ["---\nname: a\ntags:\n- b\nlast: c\n---\nBody", [true, false, 2, "Body"]],
  ["---\nname: a\nBody", [false, false, 0, "---\nname: a\nBody"]],
  ["----\na: b\n---\n", [false, false, 0, "----\na: b\n---\n"]],
  ["---\r\na: b\r\n---\r\nBody", [true, true, 1, "Body"]],
])("takes %j for what it is", (text, expected) => {
  const { hasFrontmatter, isSupported, fields, body } = parseFrontmatter(text);
  expect([hasFrontmatter, isSupported, fields.length, body]).toEqual(expected);
});

// Each value would tempt a reader to trim, unquote or split it. A line feed is written as an
// escape, so the field still takes one line.
test.each(['"Daily": #1', '"', "'a'", "back\\slash", "true ", "a: b", "two\nlines", "", "> all"])(
  "keeps %j as it was typed, and every other line of the file",
  (value) => {
    const text = withFrontmatterField(skill, "description", value);
    expect(parseFrontmatter(text).fields.at(-1)).toEqual({ key: "description", value });
    const others = (text: string) => text.split("\n").filter((line) => !line.startsWith("desc"));
    expect(others(text)).toEqual(others(skill));
  },
);

test("adds what a text has not, and leaves the rest to stand", () => {
  const begun = withFrontmatterField("Body", "alwaysActive", "true");
  expect(begun).toBe("---\nalwaysActive: true\n---\n\nBody");
  expect(withFrontmatterField(begun, "name", "a")).toBe(
    "---\nalwaysActive: true\nname: a\n---\n\nBody",
  );
  expect(withBody(withBody(skill, "\n"), "\nNew")).toBe(skill.replace(/Body$/, "New"));
  // The closing line has no line feed here, so withBody has to add the gap itself.
  expect(withBody("---\na: b\n---", "New")).toBe("---\na: b\n---\n\nNew");
});
