// @vitest-environment happy-dom
import { Editor } from "@tiptap/core";
import { observable, runInAction } from "mobx";
import { expect, onTestFinished, test } from "vitest";
import type { DocumentProps } from "./document-props.ts";
import { documentNodes } from "./markdown/document-nodes.ts";
import { MarkdownDocument } from "./markdown/markdown-document.ts";
import { pictureNode } from "./picture-node.ts";
import { TaskItemWithCheckbox } from "./task-item.ts";

test("a picture of another host loads after a press, or Enter on it, and those of its host with it", async () => {
  const letIn = observable.set<string>();
  const asked: string[] = [];
  const props: DocumentProps = {
    value: "",
    pictureGate: {
      mayLoad: (src) => !src.startsWith("https:") || letIn.has(new URL(src).host),
      letIn: (src) => runInAction(() => letIn.add(new URL(src).host)),
    },
    resolvePicture: async (src) => {
      asked.push(src);
      return null;
    },
  };
  const editor = new Editor({
    extensions: [...documentNodes, TaskItemWithCheckbox, pictureNode(() => props)],
  });
  onTestFinished(() => editor.destroy());
  const text =
    "![own](a.png) ![](https://a.example/1) ![](https://a.example/2) ![](https://b.example/3)";
  editor.commands.setContent(new MarkdownDocument(editor.schema).read(text).toJSON());
  expect(asked).toEqual(["a.png"]);

  editor.view.dom.querySelector("button")?.click();
  expect(asked.slice(1)).toEqual(["https://a.example/1", "https://a.example/2"]);
  editor.commands.setNodeSelection(7);
  editor.commands.keyboardShortcut("Enter");
  expect(asked.at(-1)).toBe("https://b.example/3");
});
