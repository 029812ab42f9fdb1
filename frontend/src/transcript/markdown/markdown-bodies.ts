/*
 * Holds the looks of drawn markdown: a shared base, a full-size body, a compact body, and a style
 * for hosts that set their own sizes. The base relies on the markup of task items, a checkbox
 * directly followed by a div, and on their class names, so the two must change together. Items
 * without a checkbox in a task list are inset by 24px, the 16px of the box plus its 8px gap.
 */
import styled, { css } from "styled-components";

/**
 * Leaves out mentions and cards, which are anchors too, and anchors without an address.
 */
const plainLink = "a[href]:not(.tovane-mention-badge, .tovane-embed-card)";

/** What markdown needs in any size. */
const markdownBaseStyle = css`
  overflow-wrap: anywhere;

  code * {
    font-family: inherit;
  }

  .contains-task-list.contains-task-list {
    padding-inline-start: 0;
  }

  .contains-task-list > :not(.task-list-item) {
    margin-inline-start: 24px;
  }

  .task-list-item {
    display: flex;
    align-items: baseline;
    gap: 8px;

    & > input {
      position: relative;
      top: 2px;
      flex: none;
      width: 16px;
      height: 16px;
      border: 1.5px solid var(--text-muted);
      border-radius: 4px;
      appearance: none;
    }

    & > input:checked {
      border-color: var(--blue);
      background: var(--blue);
    }

    & > input:checked::after {
      content: "";
      position: absolute;
      top: 1px;
      left: 4px;
      width: 5px;
      height: 9px;
      border: solid var(--accent-fg);
      border-width: 0 2px 2px 0;
      rotate: 45deg;
    }

    & > div {
      min-width: 0;
    }

    & > input:checked + div {
      color: var(--text-muted);
      text-decoration: line-through;
    }

    & > div > p {
      margin: 0;
    }
  }
`;

/** For a text in a panel or under a tool, which has sizes of its own. */
export const markdownPanelStyle = css`
  ${markdownBaseStyle}

  ul,
  ol {
    padding-inline-start: 20px;
  }

  :not(pre) > code {
    padding: 1px 4px;
    border-radius: 4px;
    background: var(--fill-subtle);
    font-family: var(--font-mono);
    font-size: 12px;
  }
`;

/**
 * The arrow after a link has an empty alternative text, so screen readers pass over it. Its
 * offsets count in its own reduced size: in 16px text it is 11.2px large and raised by about
 * 4.5px.
 */
export const MarkdownBody = styled.div`
  ${markdownBaseStyle}

  ${plainLink} {
    font-weight: 500;

    &::after {
      content: "↗" / "";
      position: relative;
      top: -0.4em;
      margin-left: 0.15em;
      font-size: 0.7em;
      font-weight: 700;
      line-height: 1;
      opacity: 0.85;
    }

    &:hover {
      text-decoration: underline dotted 2px;
      text-underline-offset: 2px;
    }

    &:hover::after {
      opacity: 1;
    }
  }
`;

/**
 * Headings keep the size of the text and differ by weight alone. Blocks have 8px below them unless
 * they are the last child, so no gap is left at the end. Inline code stays at 12px whatever the
 * body size is.
 */
export const CompactMarkdownBody = styled.div`
  ${markdownBaseStyle}
  color: var(--text-secondary);
  font-size: var(--tool-body-size, 13px);
  line-height: 1.5;

  h1, h2, h3, h4, h5, h6 {
    font-size: inherit;
    font-weight: 600;
  }

  :is(p, ul, ol, blockquote, h1, h2, h3, h4, h5, h6):not(:last-child) {
    margin-bottom: 8px;
  }

  ${plainLink} {
    color: inherit;
    text-decoration: underline var(--text-muted);
  }

  :not(pre) > code {
    padding: 1px 4px;
    border-radius: 4px;
    background: var(--border);
    font-family: var(--font-mono);
    font-size: 12px;
  }

  ul, ol {
    padding-inline-start: 16px;
  }
`;
