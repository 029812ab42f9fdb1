import type { Text } from "@codemirror/state";
import type { EditorView } from "@codemirror/view";
import { useState } from "react";
import type { FileTab } from "#shared/runtime/files/tab/file-tab.ts";
import { runtime } from "../../runtime.ts";
import { CodeEditorFindAdapter } from "../find/code-editor-find-adapter.ts";

/** Binds a code editor to the file of its tab. */
export function useFileEditor(tab: FileTab) {
  const [handlers] = useState(() => ({
    handleChange: (document: Text, markDirty: boolean) => tab.content.setText(document, markDirty),
    handleSave: () => void tab.content.save(runtime),
    handleViewReady: (view: EditorView | null) =>
      tab.setFindAdapter(view && new CodeEditorFindAdapter(view, tab)),
  }));
  return handlers;
}
