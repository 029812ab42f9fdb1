/*
 * Styles the box around a CodeMirror editor, which fills it and takes its background and font from
 * the page's CSS variables. Arrows in the fold gutter stay invisible until the pointer is over
 * that gutter.
 */
import styled from "styled-components";
import { tint } from "../tokens/colors.ts";

/**
 * The doubled `&&` repeats the class of the box and so raises the weight of a rule, which lets it
 * win over CodeMirror's own theme classes whichever style sheet is loaded last.
 */
export const CodeEditorFrame = styled.div`
  width: 100%;
  height: 100%;
  overflow: hidden;
  background: var(--code-bg);

  && .cm-editor {
    height: 100%;
    outline: none;
    background: var(--code-bg);
    font-size: 13px;
  }

  /* The page gives every element a font of its own, so none inherits this one. */
  && .cm-editor * {
    font-family: var(--font-mono);
  }

  && .cm-editor .cm-diff-thread-link {
    font-family: inherit;
  }

  && .cm-scroller {
    line-height: 1.5;
  }

  && .cm-gutters {
    background: var(--code-bg);
    user-select: none;
    cursor: default;
  }

  && .cm-lineNumbers .cm-gutterElement {
    min-width: 40px;
  }

  .cm-foldGutter {
    width: 16px;

    span {
      color: var(--text-muted);
      font-size: 11px;
      opacity: 0;
      transition: opacity 0.15s, color 0.15s;
    }

    &:hover span {
      opacity: 1;
    }

    span:hover {
      color: var(--text-primary);
    }
  }

  && .cm-foldPlaceholder {
    padding: 0 4px;
    border: 1px solid ${tint("--code-fg", 0.2)};
    border-radius: 3px;
    background: ${tint("--code-fg", 0.08)};
    color: var(--code-fg);
    font-size: 10px;
  }

  && .cm-editor .cm-matchingBracket {
    outline: 1px solid #888;
    background: rgba(0, 100, 0, 0.3);
  }
`;
