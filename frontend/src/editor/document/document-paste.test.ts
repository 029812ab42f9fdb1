// @vitest-environment happy-dom
import { Editor } from "@tiptap/core";
import { expect, test, vi } from "vitest";
import { DocumentFiles } from "./document-files.ts";
import { documentPaste } from "./document-paste.ts";
import type { DocumentProps } from "./document-props.ts";
import { documentNodes, Picture } from "./markdown/document-nodes.ts";
import { MarkdownDocument } from "./markdown/markdown-document.ts";
import { TaskItemWithCheckbox } from "./task-item.ts";

/** An editor of a document in a folder that takes files. */
function openDocument(text: string, folder: string) {
  const props: DocumentProps = {
    value: "",
    folder,
    readPicture: async (src) => new File([folder], src),
    addFiles: async (given) =>
      given.map((file) => {
        const name = `2 ${file.name}`;
        return { file, name, address: encodeURI(name), arrival: Promise.resolve(true) };
      }),
  };
  const editor: Editor = new Editor({
    element: document.createElement("div"),
    extensions: [...documentNodes, TaskItemWithCheckbox, Picture],
    editorProps: documentPaste(
      () => files,
      () => props,
    ),
  });
  const files = new DocumentFiles(editor, () => props);
  const markdown = new MarkdownDocument(editor.schema);
  editor.commands.setContent(markdown.read(text).toJSON());
  return { editor, written: () => markdown.write(editor.state.doc) };
}

/** Has the editor copy, cut or paste, and answers what is on the clipboard then. */
function use({ view }: Editor, type: string, content: Record<string, string> = {}) {
  const clipboardData = {
    files: [],
    clearData: () => {},
    getData: (name: string) => content[name] ?? "",
    setData: (name: string, data: string) => {
      content[name] = data;
    },
  };
  const event = new Event(type, { bubbles: true, cancelable: true });
  view.dom.dispatchEvent(Object.assign(event, { clipboardData }));
  return content;
}

const sentence = "a [link](/b) and `code` ![x](c.png)";

test("what is moved within a document stays as it was written", () => {
  const { editor, written } = openDocument(`${sentence}\n\nend\n`, "one");
  editor.commands.setTextSelection({ from: 1, to: editor.state.doc.child(0).nodeSize - 1 });
  const content = use(editor, "cut");
  expect(content["text/plain"]).toBe("a link and code ");
  editor.commands.focus("end");
  use(editor, "paste", content);
  expect(written()).toBe(`end${sentence}\n`);
});

test("several blocks go out as markdown, and into another folder with their pictures", async () => {
  const text = `# One\n\n${sentence}\n\n* two\n* three`;
  const { editor } = openDocument(text, "one");
  editor.commands.selectAll();
  const content = use(editor, "copy");
  expect(content["text/plain"]).toBe(text);
  const other = openDocument("", "two");
  use(other.editor, "paste", content);
  expect(other.written()).toBe(text);
  await vi.waitFor(() => expect(other.written()).toBe(text.replace("c.png", "2%20c.png")));
});

test("an item that is selected without its list goes out with what lies below it", () => {
  const { editor } = openDocument("- one\n  - two\n- three\n", "one");
  editor.commands.setNodeSelection(1);
  expect(use(editor, "copy")["text/plain"]).toBe("- one\n  - two");
});

test("a picture of a page has no name that leads to another folder", async () => {
  const { editor, written } = openDocument("", "one");
  use(editor, "paste", { "text/html": '<img src="data:image/x/../../.profile;base64,YQ==">' });
  await vi.waitFor(() => expect(written()).toBe("![](2%20image.profile)"));
});
