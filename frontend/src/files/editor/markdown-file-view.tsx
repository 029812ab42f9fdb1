/*
 * Shows a markdown file under its header, either in the code editor or as a laid-out document, as
 * tab.editorMode says. In the document, changes go through useTypedText into the content, and
 * saving goes through the tab. Whichever editor is shown leaves its finder and a function for
 * reading its place in the tab, which lets the next one go on from there.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { useLayoutEffect, useRef } from "react";
import styled from "styled-components";
import { mergePendingEdits } from "#shared/diff/merge-pending-edits.ts";
import type { FileTab } from "#shared/runtime/files/open-file/tab/file-tab.ts";
import { useFindBar } from "../../components/find/use-find-bar.ts";
import type { OpenDocument } from "../../editor/document/document-props.ts";
import { runtime } from "../../runtime.ts";
import { HtmlPreviewFinder } from "../find/html-preview-finder.ts";
import { FileHeader } from "../header/file-header.tsx";
import { SourcePreviewToggle } from "../header/source-preview-toggle.tsx";
import { takesKeys } from "../takes-keys.ts";
import { besideDocument } from "./beside-document.ts";
import { DocumentEditor } from "./document-on-demand.ts";
import { goOnInEditor } from "./go-on-in-editor.ts";
import { SourceEditor } from "./source-file-view.tsx";
import { useFileEditor } from "./use-file-editor.ts";
import { usePendingEdits } from "./use-pending-edits.ts";
import { useTypedText } from "./use-typed-text.ts";

/**
 * With min-height at 0 the box can be smaller than its content and so scrolls by itself. Size
 * containment means its height comes from the flex layout, never from the document inside.
 */
const Scroller = styled.div`
  flex: 1;
  min-height: 0;
  overflow-y: auto;
  container-type: size;
`;

const Column = styled.div`
  max-width: 800px;
  margin: 0 auto;
`;

/** A markdown file as a document, or as its text. */
export const MarkdownFileView = observer(function MarkdownFileView({ tab }: { tab: FileTab }) {
  // The editor below calls useFileEditor again for itself. Both sets of handlers act on the same
  // tab, so saving from the header or by key comes to the same.
  const { handleSave } = useFileEditor(tab);
  return (
    <>
      <FileHeader
        tab={tab}
        onSave={handleSave}
        actions={
          <SourcePreviewToggle
            value={tab.editorMode}
            onChange={(mode) => tab.setEditorMode(mode)}
          />
        }
      />
      {tab.editorMode === "source" ? <SourceEditor tab={tab} /> : <FileDocument tab={tab} />}
    </>
  );
});

/**
 * Takes only the save and thread handlers from useFileEditor. The finder, the place and the
 * agent's edits, which handleViewReady sets up for a code editor, are bound here by other means.
 */
const FileDocument = observer(function FileDocument({ tab }: { tab: FileTab }) {
  const { content } = tab;
  const { handleSave, openThread } = useFileEditor(tab);
  const { text, handleText } = useTypedText(content);
  const pendingEdits = usePendingEdits(content);
  const box = useRef<HTMLDivElement>(null);
  useFindBar(tab, {
    boxRef: box,
    name: t`Find in file`,
    // Passed as a function, so the answer is that of the moment it is asked for and not of the
    // last render.
    takesKeys: () => takesKeys(tab),
    isShown: runtime.panes.isTabShown(tab.id),
  });
  // Its end comes before the code editor in its place sets its own finder.
  useLayoutEffect(() => {
    // The finder works on the drawn page, so it can only be made once the box is mounted.
    if (!box.current) return;
    const finder = new HtmlPreviewFinder(box.current, tab);
    tab.setFindAdapter(finder);
    return () => {
      finder.stop();
      tab.setFindAdapter(null);
    };
  }, [tab]);
  // Called with the opened document, or with null, which clears readPlace. The place is measured
  // when someone asks for it, from the upper edge of the scroller, so it follows all scrolling
  // done until then.
  const goOn = (document: OpenDocument | null) => {
    tab.readPlace =
      document && (() => document.readPlace(box.current?.getBoundingClientRect().top ?? 0));
    if (document) goOnInEditor(tab, document);
  };
  return (
    <Scroller ref={box} data-allow-shell-tab-focus="true">
      <Column>
        <DocumentEditor
          // What the user deletes must not come back, so a text that can be edited is that of the file.
          value={content.readOnly ? mergePendingEdits(text, pendingEdits) : text}
          onChange={handleText}
          readOnly={content.readOnly}
          label={content.fileName}
          placeholder={t`Write markdown content...`}
          onSave={handleSave}
          onOpened={goOn}
          pendingEdits={pendingEdits}
          onThreadOpen={openThread}
          heading={tab.headingTarget}
          onHeadingShown={() => tab.markHeadingShown()}
          {...besideDocument(content)}
          scrollWithParent
        />
      </Column>
    </Scroller>
  );
});
