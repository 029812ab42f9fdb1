import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { Fragment, type ReactNode } from "react";
import styled from "styled-components";
import type { DiffLine } from "#shared/runtime/conversation/thread/display/file-edit-lines.ts";
import type { MarkedRange } from "#shared/sync/markdown/nodes.ts";
import { extensionOf } from "#shared/types/file-types.ts";
import { languageForFileName } from "../../components/code-editor/editor-languages.ts";
import {
  type CodeRun,
  codeTokenStyle,
  highlightCode,
  splitRunsIntoLines,
} from "../../components/code-editor/highlight-code.ts";
import { markText } from "../markdown/find-marks.tsx";
import { rangesWithin } from "../markdown/find-ranges.ts";
import { StreamingCursor } from "../markdown/streaming-cursor.tsx";

const Code = styled.pre<{ $isProse: boolean }>`
  ${codeTokenStyle}
  font-size: var(--tool-body-size, 13px);
  line-height: 1.5;
  letter-spacing: normal;
  white-space: pre-wrap;
  overflow-wrap: anywhere;

  &,
  & * {
    font-family: var(--font-mono);
  }

  .diff-add,
  .diff-del,
  .diff-ctx {
    display: block;
    padding-left: 10px;
    ${({ $isProse }) => $isProse && "unicode-bidi: plaintext; text-align: start;"}
  }

  .diff-add,
  .diff-del {
    padding-left: 8px;
    border-left: 2px solid;
  }

  .diff-add {
    border-color: rgba(46, 160, 67, 0.55);
    background: rgba(46, 160, 67, 0.15);
  }

  .diff-del {
    border-color: rgba(204, 51, 51, 0.6);
    background: rgba(255, 0, 0, 0.1);
  }
`;

const HiddenLines = styled.span`
  display: block;
  border-block: 1px solid var(--border);
  background: var(--fill-faint);
  color: var(--text-muted);
  font-size: 11px;
  text-align: center;
  user-select: none;
`;

const lineClasses = { added: "diff-add", removed: "diff-del", context: "diff-ctx" };
const diffRoles = { added: "insertion", removed: "deletion", context: undefined };

export interface CodeBlockViewProps {
  code: string;
  /** Tells the language when none is given. */
  filename?: string;
  language?: string;
  /** All of the code is new, or gone. */
  diffMode?: "added" | "removed";
  /** In place of the code. */
  diffLines?: readonly DiffLine[] | null;
  isStreaming?: boolean;
  /** The hits of find in the code. */
  marks?: readonly MarkedRange[];
}

/** Coloured code or a diff. Its colours follow the theme without it being drawn again. */
export const CodeBlockView = observer(function CodeBlockView(props: CodeBlockViewProps) {
  const { code, filename, diffMode, diffLines, isStreaming, marks } = props;
  const language = props.language ?? languageForFileName(filename ?? "");
  const $isProse = mayBeProse(props);
  if (diffLines) {
    return (
      <Code $isProse={$isProse}>
        {diffLines.map((line, index) => drawDiffLine(line, index, language))}
      </Code>
    );
  }
  if (isStreaming) {
    return (
      <Code $isProse={$isProse}>
        <span className={lineClasses.context}>
          {markText(code, marks)}
          <StreamingCursor />
        </span>
      </Code>
    );
  }
  return (
    <Code $isProse={$isProse} role={diffRoles[diffMode ?? "context"]}>
      {drawLines(highlightCode(code, language), lineClasses[diffMode ?? "context"], marks)}
    </Code>
  );
});

/** Such as a translation to copy, whose lines have their own directions. Those of a folder's tree would fall apart. */
function mayBeProse({ code, language, filename }: CodeBlockViewProps): boolean {
  const kind = language ?? extensionOf(filename ?? "");
  return /^(|md|markdown|txt|text|plaintext|srt|vtt)$/i.test(kind) && !/[─-╿]/.test(code);
}

function drawDiffLine(line: DiffLine, index: number, language: string | undefined): ReactNode {
  const { type, text, hiddenCount = 0 } = line;
  if (type === "collapsed")
    return <HiddenLines key={index}>{t`${hiddenCount} hidden lines`}</HiddenLines>;
  return (
    <span key={index} className={lineClasses[type]} role={diffRoles[type]}>
      {drawRuns(highlightCode(text, language))}
      {"\n"}
    </span>
  );
}

function drawLines(runs: CodeRun[], className: string, marks?: readonly MarkedRange[]): ReactNode {
  let next = 0;
  return splitRunsIntoLines(runs).map((line, index, lines) => {
    const start = next;
    next += line.reduce((length, { text }) => length + text.length, 1);
    return (
      <span key={start} className={className}>
        {drawRuns(line, marks && rangesWithin(marks, start, next - start))}
        {index < lines.length - 1 && "\n"}
      </span>
    );
  });
}

function drawRuns(runs: CodeRun[], marks?: readonly MarkedRange[]): ReactNode {
  let next = 0;
  return runs.map(({ text, cls }) => {
    const start = next;
    next += text.length;
    const content = markText(text, marks && rangesWithin(marks, start, text.length));
    return cls ? (
      <span key={start} className={cls}>
        {content}
      </span>
    ) : (
      <Fragment key={start}>{content}</Fragment>
    );
  });
}
