/*
 * Keeps one markdown string in state and shows it three ways: in a plain text area, in the
 * document editor and as raw text below. The area and the editor both write to that string, so an
 * edit in either reaches the other. A second area supplies the text to compare with, and a toggle
 * passes the read-only flag.
 */
import { useState } from "react";
import styled from "styled-components";
import { TextArea } from "../../components/field/text-input.ts";
import { Toggle } from "../../components/form/switches.tsx";
import { DocumentEditor } from "../../editor/document/document-editor.tsx";
import { gallery } from "../gallery-state.ts";
import { type GallerySection, Sample } from "../section.tsx";

/**
 * The fence's backticks are escaped because the text is itself a template literal.
 */
const sampleText = `---
title: A guide
---

# Title

A *plain* paragraph with [a link](https://example.com), wrapped
by hand.

* starred item
* another

- [ ] open
- [x] done
- [~] in progress

| Name | Count |
|------|------:|
| Pear |     3 |

<!-- A comment -->

\`\`\`ts
const value = 1;
\`\`\`
`;

const Well = styled.div`
  width: 100%;
  height: 560px;
  border: 1px solid var(--border);
`;

/**
 * White space is kept so that hand wrapping and table padding, easily lost when markdown is
 * rewritten, stay visible.
 */
const Reported = styled.output`
  width: 100%;
  max-height: 320px;
  overflow: auto;
  color: var(--text-muted);
  font: 12px / 1.5 var(--font-mono);
  white-space: pre;
`;

function Content() {
  const [value, setValue] = useState(sampleText);
  // Empty text is passed to the editor as undefined, so clearing the area means no comparison at
  // all.
  const [other, setOther] = useState("");
  const [isReadOnly, setReadOnly] = useState(false);
  return (
    <Sample name="Document">
      <TextArea
        aria-label="Markdown"
        value={value}
        onChange={({ target }) => setValue(target.value)}
      />
      <TextArea
        aria-label="Compared with"
        value={other}
        onChange={({ target }) => setOther(target.value)}
      />
      <Toggle
        aria-label="Read-only"
        checked={isReadOnly}
        onChange={() => setReadOnly(!isReadOnly)}
      />
      Read-only
      <Well data-testid="document">
        <DocumentEditor
          label="Document"
          placeholder="Write markdown content..."
          value={value}
          onChange={setValue}
          diffWith={other || undefined}
          readOnly={isReadOnly}
          onSave={() => gallery.writeLine("document: save")}
        />
      </Well>
      <Reported aria-label="Reported markdown">{value}</Reported>
    </Sample>
  );
}

export const section: GallerySection = { title: "Document", Content };
