/*
 * Connects a code editor with the tab whose file it shows. Changes and saves go from the editor to
 * the tab, while the agent's edits come back as effects on the view. Once the view is ready, the
 * tab gets a finder and a function for reading its place, and the editor then takes up the place
 * and words left by the one before.
 */
import type { Text } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import { useState } from "react";
import type { FileTab, TextPlace } from "#shared/runtime/files/open-file/tab/file-tab.ts";
import { watchTurnChangeEdits } from "#shared/runtime/files/open-file/watch-turn-change-edits.ts";
import type { Disposer } from "#shared/runtime/ground/stores/disposers.ts";
import { agentEditOverlay, setFileEdits } from "../../components/code-editor/agent-edit-overlay.ts";
import { runtime } from "../../runtime.ts";
import { CodeEditorFindAdapter } from "../find/code-editor-find-adapter.ts";
import { fileSearchExtensions } from "../find/search-matches.ts";
import { goOnInEditor } from "./go-on-in-editor.ts";

/**
 * Made once for all editors, so the array keeps its identity between renders.
 */
const extraExtensions = [agentEditOverlay(openThread), ...fileSearchExtensions];

/** Binds a code editor to the file of its tab. */
export function useFileEditor(tab: FileTab) {
  // Made on the first render only, so the handlers stay the same but also keep that first tab. A
  // component that uses this has to be mounted anew for another tab.
  const [editor] = useState(() => {
    let stopWatch: Disposer | undefined;
    return {
      extraExtensions,
      openThread,
      handleChange: (document: Text) => tab.content.setText(document),
      handleSave: () => void tab.save(),
      handleViewReady(view: EditorView | null) {
        tab.setFindAdapter(view && new CodeEditorFindAdapter(view, tab));
        tab.readPlace = view && (() => placeIn(view));
        // Ends the watch of the view before, which would otherwise go on sending edits there.
        stopWatch?.();
        stopWatch = undefined;
        if (!view) return;
        goOnInEditor(tab, {
          showPlace: (place) => showPlace(view, place),
          write: (words) => write(view, words),
          focus: () => view.focus(),
        });
        stopWatch = watchTurnChangeEdits(runtime, tab.content, (edits) =>
          view.dispatch({ effects: setFileEdits.of(edits) }),
        );
      },
    };
  });
  return editor;
}

function placeIn(view: EditorView): TextPlace {
  const { anchor, head } = view.state.selection.main;
  // Keeps the offset at which the uppermost visible line starts, not a height in pixels, so it
  // also holds in an editor with another layout.
  return { anchor, head, top: view.lineBlockAtHeight(view.scrollDOM.scrollTop).from };
}

function showPlace(view: EditorView, { anchor, head, top }: TextPlace) {
  // The text may have become shorter since: position 50 in a text of 20 characters becomes 20. An
  // offset beyond the end would make the dispatch throw.
  const within = (position: number) => Math.min(position, view.state.doc.length);
  view.dispatch({
    selection: { anchor: within(anchor), head: within(head) },
    effects: EditorView.scrollIntoView(within(top), { y: "start", yMargin: 0 }),
  });
}

function write(view: EditorView, words: string) {
  const typed = { userEvent: "input.type", scrollIntoView: true };
  // Without words it changes nothing and only scrolls the caret into view.
  view.dispatch(words ? view.state.replaceSelection(words) : {}, typed);
}

function openThread(threadId: string) {
  runtime.panes.navigation.openResource({ config: { type: "thread", threadId } });
}
