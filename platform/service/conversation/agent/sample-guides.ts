/*
 * Holds two sample guides, one in markdown and one in TypeScript, and builds the script that
 * revises them. An edit is a table from a whole line to the lines that replace it. The steps read
 * the file when their input is asked for, apply the table and write the whole text back, so a
 * later edit builds on an earlier one. The keys have to equal lines of the samples letter for
 * letter, so a change to a sample needs the same change in its table.
 */
import { samplesFolderId } from "./links.ts";
import { type Prompt, ScriptWriter, writeFile } from "./script-writer.ts";
import type { Script, ToolStep } from "./steps.ts";

/** One of everything that a markdown file may hold, with the line ends of Windows. */
export function guideMarkdown({ threadId }: Pick<Prompt, "threadId">): string {
  // The template itself holds bare \n, as JavaScript reads line ends in template literals that
  // way, so the replacement cannot double a \r.
  return withLineEnds(
    "\r\n",
    `---
title: Guide
tags: [samples, writing]
---

<!-- Whoever reads the page never sees this line. -->

# Guide

Start with a walk through the garden, and write down what you see.
Then read the [notes of this conversation](tovane://thread/${threadId}) again.

![Hills in the evening](photo.jpg)

## What to bring

* A pencil
* **Two** sheets of paper
* An _eraser_, for second thoughts

1) Sharpen the pencil.
2) Look around.

## What is left to do

- [ ] Draw the gate
- [x] Draw the tree
- [~] Draw the pond

| Plant | Height | Flowers |
| :---- | -----: | :-----: |
| Rose  |    1 m |  in May |
| Ivy   |   10 m |    none |

> The pond is deeper than it looks.[^1]

<details>
<summary>For later</summary>
The gate is locked in winter.
</details>

\`\`\`sh
ls garden
\`\`\`

More of it stands in the [handbook].

[^1]: It was measured in spring.

[handbook]: https://example.org/handbook "The handbook"
`,
  );
}

export const guideTypescript = `/** What grows in the garden. */
export interface Plant {
  name: string;
  /** In metres. */
  height: number;
}

export const plants: Plant[] = [
  { name: "Rose", height: 1 },
  { name: "Ivy", height: 10 },
];

/** The tallest plant comes first. */
export function byHeight(list: Plant[]): Plant[] {
  return list.sort((a, b) => b.height - a.height);
}

export function describe({ name, height }: Plant): string {
  const unit = "m";
  // Nobody has asked for feet so far.
  return name + " grows to " + height + " " + unit;
}
`;

/** What takes the place of a line. */
type Changes = Record<string, string[]>;

/**
 * A line that should stay has to be in its own replacement: "2) Look around." comes back first,
 * then a blank line and a new sentence, so one line becomes three.
 */
const firstWords: Changes = {
  "Start with a walk through the garden, and write down what you see.": [
    "Start with a slow walk through the garden, and draw what you see.",
  ],
  "2) Look around.": ["2) Look around.", "", "Take your time: the light changes every hour."],
};

/**
 * An empty list removes the line.
 */
const secondThoughts: Changes = { "* **Two** sheets of paper": [] };

/**
 * The keys include the indentation, since lines are compared whole and untrimmed.
 */
const code: Changes = {
  "  return list.sort((a, b) => b.height - a.height);": [
    "  return list.toSorted((a, b) => b.height - a.height);",
  ],
  '  { name: "Ivy", height: 10 },': [
    '  { name: "Ivy", height: 10 },',
    '  { name: "Fern", height: 0.5 },',
  ],
  "  // Nobody has asked for feet so far.": [],
};

/** Changes both guides as they are by then, the document twice. */
export function editGuides(prompt: Prompt): Script {
  const writer = new ScriptWriter();
  const document = guideMarkdown(prompt);
  return [
    change(prompt, "guide.md", document, firstWords),
    change(prompt, "guide.ts", guideTypescript, code),
    { kind: "wait", ms: 2_000 },
    change(prompt, "guide.md", document, secondThoughts),
    writer.say("Both guides are revised."),
  ];
}

/**
 * The empty content only fills the shape that writeFile asks for; the real text comes from
 * inputByThen.
 */
function change(prompt: Prompt, path: string, sample: string, changes: Changes): ToolStep {
  const containerId = samplesFolderId(prompt.spaceId);
  const step = writeFile(path, "");
  return {
    ...step,
    input: { ...step.input, container_drive_item_id: containerId },
    // Reading late keeps the first edit of guide.md when the second is made. Starting from the
    // sample again would undo it. The sample serves only where the read gives null or undefined;
    // an empty file stays as it is.
    inputByThen: (around) => ({
      content: revised(around.readFile(containerId, path) ?? sample, changes),
    }),
  };
}

/**
 * Splitting at the line end in use matters: cut at \n alone, lines of a Windows text would keep
 * their \r and match no key. A line without an entry passes through, and the empty piece after the
 * last line end survives the join, so the text still ends as it did.
 */
function revised(text: string, changes: Changes): string {
  const lineEnd = text.includes("\r\n") ? "\r\n" : "\n";
  const lines = text.split(lineEnd).flatMap((line) => changes[line] ?? [line]);
  return lines.join(lineEnd);
}

function withLineEnds(lineEnd: string, text: string): string {
  return text.replaceAll("\n", lineEnd);
}
