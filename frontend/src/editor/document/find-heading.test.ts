import { getSchema } from "@tiptap/core";
import { expect, test } from "vitest";
import { findHeading } from "./find-heading.ts";
import { documentNodes } from "./markdown/document-nodes.ts";
import { readMarkdown } from "./markdown/read-markdown.ts";
import { TaskItemWithCheckbox } from "./task-item.ts";

const text = `# Read *me*: it's new!

<a name="old-name"></a>

Intro

- ## Setup

## Setup

## 🚀 Größe & Maß
`;
const { doc } = readMarkdown(getSchema([...documentNodes, TaskItemWithCheckbox]), text);

test.each([
  ["read-me-its-new", "Read me"],
  ["old-name", "<a name"],
  ["setup", "Setup"],
  ["setup-1", "Setup"],
  ["gr%C3%B6%C3%9Fe--ma%C3%9F", "🚀"],
  ["-größe-maß", "🚀"],
  ["", "Read me"],
  ["intro", undefined],
])("#%s leads to %j", (fragment, start) => {
  const position = findHeading(doc, fragment);
  const found = position === null ? undefined : doc.nodeAt(position)?.textContent;
  expect(found?.slice(0, start?.length)).toBe(start);
  if (fragment === "setup-1") expect(position).toBeGreaterThan(findHeading(doc, "setup") ?? 0);
});
