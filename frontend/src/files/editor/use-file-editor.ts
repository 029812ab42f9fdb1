import type { Text } from "@codemirror/state";
import type { EditorView } from "@codemirror/view";
import { useState } from "react";
import type { FileTab } from "#shared/runtime/files/open-file/tab/file-tab.ts";
import { watchTurnChangeEdits } from "#shared/runtime/files/open-file/watch-turn-change-edits.ts";
import type { Disposer } from "#shared/runtime/ground/stores/disposers.ts";
import { agentEditOverlay, setFileEdits } from "../../components/code-editor/agent-edit-overlay.ts";
import { runtime } from "../../runtime.ts";
import { CodeEditorFindAdapter } from "../find/code-editor-find-adapter.ts";
import { fileSearchExtensions } from "../find/search-matches.ts";

const extraExtensions = [agentEditOverlay(openThread), ...fileSearchExtensions];

/** Binds a code editor to the file of its tab. */
export function useFileEditor(tab: FileTab) {
  const [editor] = useState(() => {
    let stopWatch: Disposer | undefined;
    return {
      extraExtensions,
      openThread,
      handleChange: (document: Text, markDirty: boolean) =>
        tab.content.setText(document, markDirty),
      handleSave: () => void tab.save(),
      handleViewReady(view: EditorView | null) {
        tab.setFindAdapter(view && new CodeEditorFindAdapter(view, tab));
        stopWatch?.();
        stopWatch = view
          ? watchTurnChangeEdits(runtime, tab.content, (edits) =>
              view.dispatch({ effects: setFileEdits.of(edits) }),
            )
          : undefined;
      },
    };
  });
  return editor;
}

function openThread(threadId: string) {
  runtime.panes.navigation.openResource({ config: { type: "thread", threadId } });
}
