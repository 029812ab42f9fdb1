/*
 * Shows a file's text in a code editor without handlers for changes or saving. As an observer, it
 * is drawn again when the source changes.
 */
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import type { FileContent } from "#shared/runtime/files/open-file/file-content.ts";
import { CodeEditor } from "../../components/code-editor/code-editor.tsx";

/**
 * May be smaller than its text, so that a long file doesn't stretch the layout.
 */
const Area = styled.div`
  flex: 1;
  min-height: 0;
`;

/** The text of a file, to be read and copied. */
export const ReadOnlyText = observer(function ReadOnlyText({ content }: { content: FileContent }) {
  return (
    <Area>
      <CodeEditor
        readOnly
        value={content.source}
        filename={content.fileName}
        lineWrapping={content.isProse}
      />
    </Area>
  );
});
