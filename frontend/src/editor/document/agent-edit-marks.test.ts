// @vitest-environment happy-dom
import { Editor } from "@tiptap/core";
import { expect, onTestFinished, test } from "vitest";
import { computeEditHunks } from "#shared/diff/compute-edit-hunks.ts";
import { AgentEditMarks, drawnAgentEdits } from "./agent-edit-marks.ts";
import { documentNodes } from "./markdown/document-nodes.ts";
import { MarkdownDocument } from "./markdown/markdown-document.ts";
import { TaskItemWithCheckbox } from "./task-item.ts";

test("a paragraph looks as its first change has left it, until that is decided", () => {
  const texts = [
    "Look around.\n\nWalk.\n\nDraw.\n",
    "Look around.\n\nWalk slowly.\n\nDraw.\n",
    "Look around.\n\nWalk slowly.\n",
  ] as const;
  const editor = new Editor({
    extensions: [...documentNodes, TaskItemWithCheckbox, drawnAgentEdits],
  });
  onTestFinished(() => editor.destroy());
  const markdown = new MarkdownDocument(editor.schema);
  editor.commands.setContent(markdown.read(texts[2]).toJSON());
  const marks = new AgentEditMarks(editor, markdown);
  const edit = (index: 0 | 1) => ({
    fileEditId: `${index}`,
    threadId: "t",
    hunks: computeEditHunks(texts[index], texts[index + 1] ?? ""),
  });
  const classes = () => Array.from(editor.view.dom.children, ({ className }) => className);

  const [rewording, removal] = [edit(0), edit(1)];
  marks.setEdits([rewording, removal]);
  expect(classes()).toEqual(["", "editor-diff-block-modified"]);
  marks.setEdits([removal]);
  expect(classes()).toEqual(["", "editor-diff-block-removed"]);
});
