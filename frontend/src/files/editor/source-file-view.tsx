/*
 * Shows the text of a file in a code editor, with a header or, as SourceEditor, without one for
 * views that bring their own. The handlers come from useFileEditor, which passes changes to the
 * content and binds the opened view to the tab.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { useRef } from "react";
import styled from "styled-components";
import type { FileTab } from "#shared/runtime/files/open-file/tab/file-tab.ts";
import { CodeEditor } from "../../components/code-editor/code-editor.tsx";
import { useFindBar } from "../../components/find/use-find-bar.ts";
import { runtime } from "../../runtime.ts";
import { FileHeader } from "../header/file-header.tsx";
import { takesKeys } from "../takes-keys.ts";
import { useFileEditor } from "./use-file-editor.ts";

/**
 * Without the zero minimum, a long text would push the box beyond the space the flex layout has
 * for it.
 */
const EditorBox = styled.div`
  flex: 1;
  min-height: 0;
`;

export const SourceFileView = observer(function SourceFileView({ tab }: { tab: FileTab }) {
  const { handleSave } = useFileEditor(tab);
  return (
    <>
      <FileHeader tab={tab} onSave={handleSave} />
      <SourceEditor tab={tab} />
    </>
  );
});

/** The text of a file in a code editor. */
export const SourceEditor = observer(function SourceEditor({ tab }: { tab: FileTab }) {
  // Read here, within the observer, so that a new line target draws the editor again.
  const { content, lineTarget } = tab;
  const box = useRef<HTMLDivElement>(null);
  const { extraExtensions, handleChange, handleSave, handleViewReady } = useFileEditor(tab);
  useFindBar(tab, {
    boxRef: box,
    name: t`Find in file`,
    // Asked anew each time, as the focus may have moved since the render.
    takesKeys: () => takesKeys(tab),
    isShown: runtime.panes.isTabShown(tab.id),
  });
  return (
    <EditorBox ref={box}>
      <CodeEditor
        value={content.source}
        onChange={handleChange}
        filename={content.fileName}
        readOnly={content.readOnly}
        lineWrapping={content.isProse}
        onSave={handleSave}
        extraExtensions={extraExtensions}
        onViewReady={handleViewReady}
        lineTarget={lineTarget}
      />
    </EditorBox>
  );
});
