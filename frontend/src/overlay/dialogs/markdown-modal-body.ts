/*
 * Styles a modal body for Markdown, with heading sizes and spacing of its own, and makes it
 * focusable.
 */
import styled from "styled-components";
import { ModalBody } from "../../components/modal/modal-header.tsx";
import { spacing } from "../../components/tokens/sizes.ts";
import { markdownPanelStyle } from "../../transcript/index.ts";

/** Has the keyboard as it opens, so that keys scroll it. */
const scrolledByKeys = {
  tabIndex: 0,
  // React passes null when the element goes away, which the optional call skips. The function is
  // defined once, outside any render, so it keeps its identity between renders. Without
  // preventScroll, taking the focus could make the surroundings scroll.
  ref: (body: HTMLElement | null) => body?.focus({ preventScroll: true }),
};

/** Text between a dialog's header and its footer. */
export const MarkdownModalBody = styled(ModalBody).attrs(scrolledByKeys)`
  ${markdownPanelStyle}
  outline: none;
  font-size: 14px;
  line-height: 1.5;

  h1,
  h2,
  h3 {
    margin: ${spacing.xl}px 0 ${spacing.md}px;
    font-size: 14px;
    font-weight: 600;

    &:first-child {
      margin-top: 0;
    }
  }

  h1 {
    font-size: 18px;
    font-weight: 700;
  }

  h2 {
    font-size: 15px;
  }

  p,
  ul,
  ol {
    margin: ${spacing.md}px 0;
  }

  pre {
    white-space: pre;
  }

  blockquote {
    padding-left: ${spacing.lg}px;
    border-left: 3px solid var(--border-strong);
    color: var(--text-secondary);
  }

  hr {
    margin: ${spacing.xl}px 0;
    border: 0;
    border-top: 1px solid var(--border);
  }
`;
