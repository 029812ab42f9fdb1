// @vitest-environment happy-dom
import { EditorView, keymap } from "@codemirror/view";
import { type Editor, getExtensionField } from "@tiptap/core";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test, vi } from "vitest";
import { FileTab } from "#shared/runtime/files/open-file/tab/file-tab.ts";
import { MarkdownDocument } from "../../editor/document/markdown/markdown-document.ts";
import { meaningOf } from "../../editor/document/markdown/text-meaning.ts";
import { runtime } from "../../runtime.ts";
import { MarkdownFileView } from "./markdown-file-view.tsx";
import { SourceFileView } from "./source-file-view.tsx";

/** A key by its name in a keymap, such as "Mod-Shift-s". */
function press(page: HTMLElement, name: string) {
  // Reversed, "Mod-Shift-s" gives the letter "s" and the modifiers "Shift" and "Mod". Names
  // without a modifier, such as "Enter", leave that list empty.
  const [letter = "", ...modifiers] = name.split("-").reverse();
  // Mod is sent as Control, so the keymaps must not take the platform for a Mac.
  const [ctrlKey, altKey, shiftKey] = ["Mod", "Alt", "Shift"].map((one) => modifiers.includes(one));
  const isLetter = letter.length === 1;
  // A browser reports a letter with Shift as a capital: "Mod-Shift-s" is sent as "S" with key code
  // 83. Longer names such as "Enter" stay as they are and get code 0.
  const key = isLetter && shiftKey ? letter.toUpperCase() : letter;
  const keyCode = isLetter ? letter.toUpperCase().charCodeAt(0) : 0;
  const init = { key, keyCode, ctrlKey, altKey, shiftKey, bubbles: true, cancelable: true };
  page.dispatchEvent(new KeyboardEvent("keydown", init));
}

/** Opens a file of this text in its view. */
async function openFile(filePath: string, text: string, View: typeof SourceFileView) {
  // Tells React that updates are wrapped in act, without which it warns about them.
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const config = { type: "file", spaceId: "home", containerId: "files", filePath } as const;
  const tab = new FileTab("file", config, runtime);
  tab.content.setLoaded(text);
  // Plays the stored file: the mocked post replaces it, and the mocked fetch answers with it.
  let written = text;
  vi.spyOn(runtime.api, "fetch").mockImplementation(async () => new Response(written));
  vi.spyOn(runtime.api.rpc, "post").mockImplementation(async (_route, request) => {
    written = String(Object(request?.json).content);
    return new Response();
  });
  const box = document.body.appendChild(document.createElement("div"));
  const root = createRoot(box);
  // Unmounts first, so that whatever the view does as it goes still meets the mocks and not the
  // network.
  onTestFinished(async () => {
    await act(async () => root.unmount());
    box.remove();
    vi.restoreAllMocks();
    vi.unstubAllGlobals();
  });
  // The document editor is loaded on demand. Awaiting its module within act lets it be drawn
  // before the page is looked up below.
  await act(async () => {
    root.render(<View tab={tab} />);
    await import("../../editor/document/document-editor.tsx");
  });
  const page = box.querySelector("[contenteditable]") as HTMLElement;
  return {
    page,
    /** Answers what the file has after Control+S. */
    async save() {
      await act(async () => press(page, "Mod-s"));
      // The key only starts the save, so the written text may be read only once the content counts
      // as saved.
      await act(() => vi.waitFor(() => expect(tab.content.hasUnsavedText).toBe(false)));
      return written;
    },
    // Resets the stored file along with the content, so each key starts from the same text.
    async beginAnew() {
      written = text;
      await act(async () => tab.content.setLoaded(text));
    },
  };
}

// Each saves dozens of times.
const options = { timeout: 120_000 };

test("what any key does in the code editor is saved", options, async () => {
  const text = "call(one);\n  if (two) {\nthree\n";
  const { beginAnew, page, save } = await openFile("a.js", text, SourceFileView);
  const view = EditorView.findFromDOM(page) as EditorView;
  // Only the parser knows how a comment begins.
  await vi.waitFor(() => expect(page.querySelector(".cm-line span")).not.toBeNull());
  // Collects the keys that changed something, for the check at the end.
  const working: unknown[] = [];
  // Runs the bindings directly instead of sending key events, so one that would be hidden behind
  // another for the same key gets its turn too. A binding may lack a run.
  for (const { key, run } of view.state.facet(keymap).flat()) {
    // Selects "if" on the second line: the first line takes offsets 0 to 9, its break 10, and two
    // spaces 11 and 12.
    view.dispatch({ selection: { anchor: 13, head: 15 } });
    await act(async () => run?.(view));
    const shown = view.state.doc.toString();
    // Keys that only move the caret or do nothing leave no text to save.
    if (shown === text) continue;
    expect(await save(), key).toBe(shown);
    working.push(key);
    await beginAnew();
  }
  // Without this the test would pass even if no binding had changed the text.
  expect(working).toContain("Mod-/");
});

test("what any key does in the document editor is saved", options, async () => {
  const text = "words\n\n- item\n- other\n\n| cell |\n|---|\n";
  const { beginAnew, page, save } = await openFile("a.md", text, MarkdownFileView);
  const { editor } = page as HTMLElement & { editor: Editor };
  const { schema } = editor;
  // Gathers key names from the extensions themselves. Each shortcut function is bound to a context
  // like the one Tiptap gives it, since it may read its options, editor or node type from there.
  const keys = editor.extensionManager.extensions.flatMap((extension) => {
    const { name, options, storage } = extension;
    const context = { name, options, storage, editor, type: schema.nodes[name] };
    const keysOf = getExtensionField<() => object>(extension, "addKeyboardShortcuts", context);
    return Object.keys(keysOf?.() ?? {});
  });
  // Holds the position before the first character of each block with text. The paragraph "words"
  // starts at 0, so its entry is 1, and the selection from 2 to 3 below covers the "o". Empty
  // blocks have nothing to select.
  const lines: number[] = [];
  editor.state.doc.descendants(({ childCount, isTextblock }, position) => {
    if (isTextblock && childCount > 0) lines.push(position + 1);
  });
  const working: unknown[] = [];
  // Nothing is laid out here, as the arrow keys need it.
  for (const key of new Set(keys.filter((key) => !key.startsWith("Arrow")))) {
    for (const line of lines) {
      // Documents of the editor are immutable, so this one stays as it was for the comparison
      // after the key.
      const before = editor.state.doc;
      await act(async () => {
        editor.commands.setTextSelection({ from: line + 1, to: line + 2 });
        press(page, key);
      });
      const shown = editor.state.doc;
      if (shown.eq(before)) continue;
      // What was saved is parsed again and compared by meaning, as one document can be written in
      // markdown in more than one way.
      const saved = new MarkdownDocument(schema).read(await save());
      expect(meaningOf(saved), key).toBe(meaningOf(shown));
      working.push(key);
      await beginAnew();
    }
  }
  expect(working).toContain("Mod-b");
});
