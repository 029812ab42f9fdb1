import { css } from "styled-components";

/** The text of messages. Whatever it holds, it never widens its column. */
export const messageProseStyle = css`
  font-size: 15px;
  line-height: 26px;
  overflow-wrap: anywhere;
  word-break: break-word;

  strong,
  b {
    font-weight: 600;
  }

  em,
  i {
    font-style: italic;
  }

  code {
    padding: 2px 6px;
    border-radius: 4px;
    background: var(--fill-subtle);
    font-family: var(--font-mono);
    font-size: inherit;
  }

  pre {
    margin: 0;
    padding: 0;
    background: none;
    border-radius: 0;
    overflow-x: auto;
  }

  pre code {
    padding: 0;
    background: none;
    line-height: 1.5;
  }

  blockquote {
    margin: 16px 0;
    padding-inline-start: 16px;
    border-inline-start: 3px solid var(--text-muted);
    color: var(--text-secondary);
  }
`;

/** The same with the distances between its blocks. */
export const messageProseBlockStyle = css`
  ${messageProseStyle}

  p:not(:last-child) {
    margin-bottom: 16px;
  }

  /* Paragraphs that hold one link each read as a list. */
  p.link-row:has(+ p.link-row) {
    margin-bottom: 8px;
  }

  ul,
  ol {
    margin: 12px 0;
    padding-inline-start: 24px;
  }

  li {
    margin: 6px 0;
  }
`;
