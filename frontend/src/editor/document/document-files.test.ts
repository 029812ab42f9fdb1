// @vitest-environment happy-dom
import { Editor } from "@tiptap/core";
import { expect, test, vi } from "vitest";
import { DocumentFiles } from "./document-files.ts";
import { documentNodes, Picture } from "./markdown/document-nodes.ts";
import { MarkdownDocument } from "./markdown/markdown-document.ts";
import { TaskItemWithCheckbox } from "./task-item.ts";

/** An editor with the caret in its first words, beside which files get their place one after the other, at each call of `next`. */
function openDocument(text: string) {
  const arrivals: ((isThere: boolean) => void)[] = [];
  const places: (() => void)[] = [];
  const editor: Editor = new Editor({
    element: document.createElement("div"),
    extensions: [...documentNodes, TaskItemWithCheckbox, Picture],
    onTransaction: ({ transaction }) => files.follow(transaction),
  });
  const files = new DocumentFiles(editor, () => ({
    value: "",
    addFiles: async (given) => {
      await new Promise<void>((resolve) => places.push(resolve));
      return given.map((file) => ({
        file,
        name: file.name,
        address: file.name,
        arrival: new Promise<boolean>((resolve) => arrivals.push(resolve)),
      }));
    },
  }));
  const markdown = new MarkdownDocument(editor.schema);
  editor.commands.setContent(markdown.read(text).toJSON());
  editor.commands.setTextSelection(4);
  const next = async () => {
    await vi.waitFor(() => expect(places.length).toBe(1));
    places.shift()?.();
  };
  return { arrivals, editor, files, next, written: () => markdown.write(editor.state.doc) };
}

const picture = (name: string) => new File(["x"], name, { type: "image/png" });

test("pasted files stand in their order before what was typed since, and go when they do not arrive", async () => {
  const { arrivals, editor, files, next, written } = openDocument("one\n");
  const pasting = [files.insert([picture("a.png"), new File(["x"], "b.pdf")])];
  pasting.push(files.insert([picture("c.png")]));
  editor.commands.insertContent(" two");
  await next();
  await next();
  await Promise.all(pasting);
  expect(written()).toBe("one![a](a.png) [b.pdf](b.pdf)![c](c.png) two\n");
  for (const [index, arrive] of arrivals.entries()) arrive(index === 2);
  await vi.waitFor(() => expect(written()).toBe("one ![c](c.png) two\n"));
});

test.each([
  ["a.jfif", "image/jpeg", "![a](a.jfif)"],
  ["a.avif", "image/avif", "![a](a.avif)"],
  ["a.dxf", "image/vnd.dxf", "[a.dxf](a.dxf)"],
  ["a.heic", "image/heic", "[a.heic](a.heic)"],
])("%s stands in the text as what browsers make of it", async (name, type, text) => {
  const { files, next, written } = openDocument("");
  const inserting = files.insert([new File(["x"], name, { type })]);
  await next();
  await inserting;
  expect(written()).toBe(text);
});
