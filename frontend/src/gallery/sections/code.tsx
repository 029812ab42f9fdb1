/*
 * Puts the code editor and the file viewer next to plain text fields that supply their input, so
 * any text, file name or diff can be tried by typing it. Data runs from the fields into the
 * components; what the editor reports comes back to OwnedEditor, which feeds it in again as the
 * value and prints its beginning below. Edits made in the editor do not flow back into the text
 * field above it.
 */
import type { Text } from "@codemirror/state";
import { useState } from "react";
import styled from "styled-components";
import { CodeEditor } from "../../components/code-editor/code-editor.tsx";
import { FileContentViewer } from "../../components/code-editor/file-content-viewer.tsx";
import { TextArea, TextInput } from "../../components/field/text-input.ts";
import { Toggle } from "../../components/form/switches.tsx";
import { gallery } from "../gallery-state.ts";
import { type GallerySection, Sample } from "../section.tsx";

const sampleCode = `// Adds up an order.
export function total(items: Item[]): number {
  let sum = 0;
  for (const item of items) {
    sum += item.price * item.count;
  }
  console.log("total", sum);
  return Math.round(sum);
}
`;

const sampleDiff = `@@ -2,8 +2,8 @@
 export function total(items: Item[]): number {
-  var sum = 1;
+  let sum = 0;
   for (const item of items) {
     sum += item.price * item.count;
   }
   console.log("total", sum);
-  return sum;
+  return Math.round(sum);
 }
`;

/** Drawing more would take longer than the key press that it tells of. */
const reportedCharacters = 5000;

const Well = styled.div`
  width: 100%;
  height: 260px;
  border: 1px solid var(--border);
`;

const Reported = styled.output`
  width: 100%;
  max-height: 160px;
  overflow: auto;
  color: var(--text-muted);
  font: 12px / 1.5 var(--font-mono);
  white-space: pre;
`;

/**
 * Returns props ready to be spread onto an input; callers also read value from the same object to
 * pass the text on. It calls useState, so it must run unconditionally and in the same order on
 * every render.
 */
function useField(label: string, initial: string) {
  const [value, setValue] = useState(initial);
  const onChange = (event: { target: { value: string } }) => setValue(event.target.value);
  return { "aria-label": label, value, onChange };
}

function EditorSample() {
  const text = useField("Text", sampleCode);
  const filename = useField("File name", "total.ts");
  const [isReadOnly, setReadOnly] = useState(false);
  return (
    <Sample name="Code editor">
      <TextArea {...text} />
      <span>
        <TextInput {...filename} />
      </span>
      <Toggle
        aria-label="Read-only"
        checked={isReadOnly}
        onChange={() => setReadOnly(!isReadOnly)}
      />
      Read-only
      <OwnedEditor source={text.value} filename={filename.value} readOnly={isReadOnly} />
    </Sample>
  );
}

/** Hands back what the editor reports, as the owner of a file does, until the source changes. */
function OwnedEditor({ source, ...rest }: { source: string; filename: string; readOnly: boolean }) {
  // Each report is stored with the source it arose from. When the source changes, the comparison
  // below fails and the new source is passed instead, with no effect needed to clear the old
  // report. If the source returns to its earlier text before anything else is reported, the old
  // report counts again.
  const [reported, setReported] = useState<{ source: string; text: Text } | null>(null);
  // Cuts the piece out of the Text document directly, so a large file is not first turned into one
  // string. Until the first report there is nothing to cut and the output stays empty.
  const shown = reported?.text.sliceString(0, reportedCharacters) ?? "";
  return (
    <>
      <Well data-testid="code-editor">
        <CodeEditor
          {...rest}
          value={reported?.source === source ? reported.text : source}
          onChange={(text) => setReported({ source, text })}
          onSave={() => gallery.writeLine("code editor: save")}
        />
      </Well>
      <Reported aria-label="Reported text">{shown}</Reported>
    </>
  );
}

/**
 * Text and diff are separate inputs: editing one does not recompute the other, so a diff that does
 * not match its file can be tried too.
 */
function ViewerSample() {
  const filename = useField("Viewed file name", "total.ts");
  const content = useField("Viewed text", sampleCode);
  const diff = useField("Unified diff", sampleDiff);
  return (
    <Sample name="File viewer">
      <span>
        <TextInput {...filename} />
      </span>
      <TextArea {...content} />
      <TextArea {...diff} />
      <Well data-testid="file-viewer">
        <FileContentViewer filename={filename.value} content={content.value} diff={diff.value} />
      </Well>
    </Sample>
  );
}

function Content() {
  return (
    <>
      <EditorSample />
      <ViewerSample />
    </>
  );
}

export const section: GallerySection = { title: "Code", Content };
