import { css } from "styled-components";
import { tint } from "../../components/tokens/colors.ts";

const tick = encodeURIComponent(
  `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 12 12" fill="none" stroke="#fff" stroke-width="2" stroke-linecap="round" stroke-linejoin="round"><path d="M2.5 6.3 5 8.7l4.5-5.2"/></svg>`,
);

const taskStyle = css`
  ul[data-type="taskList"] {
    padding: 0;
    list-style: none;
  }

  li[data-type="taskItem"] {
    display: flex;
    gap: 10px;
  }

  li[data-type="taskItem"] > label {
    flex: none;
    height: 1lh;
    user-select: none;
  }

  li[data-type="taskItem"] > div {
    flex: 1;
    min-width: 0;
  }

  li[data-checked="true"] > div > p {
    color: var(--text-muted);
    text-decoration: line-through;
  }

  input[type="checkbox"] {
    width: 15px;
    height: 15px;
    margin: calc((1lh - 15px) / 2) 0;
    border: 1px solid var(--text-muted);
    border-radius: 4px;
    appearance: none;
  }

  input[type="checkbox"]:checked {
    border-color: var(--blue-strong);
    background: var(--blue-strong) url("data:image/svg+xml,${tick}") center / 12px no-repeat;
  }

  input[type="checkbox"]:focus-visible {
    outline: 2px solid var(--blue);
    outline-offset: 1px;
  }
`;

const tableStyle = css`
  table {
    width: 100%;
    table-layout: fixed;
    border-collapse: collapse;
  }

  th,
  td {
    padding: 6px 10px;
    border: 1px solid var(--border-strong);
    vertical-align: top;
  }

  th {
    font-weight: inherit;
    text-align: start;
  }

  /* In markdown the first row is the head, whatever its cells are called. */
  tr:first-child > :is(th, td) {
    background: var(--bg-elevated);
    font-weight: 600;
    text-align: center;
  }

  /* Several cells are no text, which the browser would mark. */
  tr > :is(th, td).selectedCell {
    background: ${tint("--blue", 0.2)};
  }
`;

const codeStyle = css`
  code {
    padding: 2px 5px;
    border-radius: 4px;
    background: var(--bg-elevated);
    font-family: var(--font-mono);
    font-size: 0.9em;
  }

  pre {
    padding: 12px 16px;
    border: 1px solid var(--border);
    border-radius: 8px;
    background: var(--code-bg);
    color: var(--code-fg);
    font: 13px / 1.6 var(--font-mono);
    white-space: pre-wrap;
  }

  pre code {
    padding: 0;
    background: none;
    font-size: inherit;
  }

  /* What shows as its source text, such as HTML. */
  pre[data-source] {
    padding: 0 0 0 12px;
    border-width: 0 0 0 2px;
    border-radius: 0;
    background: none;
    color: var(--text-muted);
  }
`;

/** "--hunk-active" is 1 while the pointer is on a change of the agent. */
const agentColours = (colour: string, opacity: number) => css`
  --mark-line: rgb(${colour} / calc(0.7 + 0.3 * var(--hunk-active, 0)));
  --mark-fill: rgb(${colour} / calc(${opacity} + 0.12 * var(--hunk-active, 0)));
`;

const markStyle = css`
  .editor-diff-added {
    --mark-line: var(--success);
    --mark-fill: ${tint("--success", 0.12)};
  }

  .editor-diff-removed {
    --mark-line: var(--error);
    --mark-fill: ${tint("--error", 0.1)};
    text-decoration: line-through;
  }

  .editor-diff-block-modified {
    ${agentColours("46 190 80", 0.1)}
  }

  .editor-diff-block-removed {
    ${agentColours("230 60 55", 0.08)}
  }

  /* Drawn behind the block and beside it, so that the text keeps its place. */
  [class*="editor-diff-"] {
    border-image-source: linear-gradient(to right, var(--mark-line) 3px, var(--mark-fill) 3px);
    border-image-slice: 0 fill;
    border-image-outset: 0 0 0 11px;
  }

  /* The sign of an item stands outside of it. */
  li[class*="editor-diff-"]:not([data-type]) {
    border-image-outset: 0 0 0 32px;
  }

  /* Rows of a table have no border of their own. */
  tr[class*="editor-diff-"] {
    background: var(--mark-fill);

    > :first-child {
      box-shadow: inset 3px 0 var(--mark-line);
    }
  }
`;

export const documentStyle = css`
  font-size: 15px;
  line-height: 1.7;
  overflow-wrap: anywhere;
  white-space: break-spaces;

  /* A key lays out only what is in view, however long the text is. */
  > * {
    content-visibility: auto;
    contain-intrinsic-height: auto 1lh;
    /* Marks stand beside the text. */
    overflow-clip-margin: 12px;
  }

  > * + *,
  li:not([data-type]) > * + *,
  li > div > * + *,
  blockquote > * + * {
    margin-top: 0.75em;
  }

  li + li,
  li:not([data-type]) > p + :is(ul, ol),
  li > div > p + :is(ul, ol) {
    margin-top: 0.25em;
  }

  h1,
  h2,
  h3,
  h4,
  h5,
  h6 {
    font-weight: 600;
    line-height: 1.3;
  }

  > * + :is(h1, h2, h3) {
    margin-top: 1.2em;
  }

  h1 {
    font-size: 1.75em;
    font-weight: 700;
  }

  h2 {
    font-size: 1.4em;
  }

  h3 {
    font-size: 1.15em;
  }

  strong {
    font-weight: 600;
  }

  em {
    font-style: italic;
  }

  ul,
  ol {
    padding-inline-start: 24px;
  }

  ul {
    list-style: disc;
  }

  ol {
    list-style: decimal;
  }

  blockquote {
    padding-inline-start: 16px;
    border-inline-start: 3px solid var(--border-strong);
    color: var(--text-secondary);
  }

  hr {
    margin: 1.5em 0;
    border: 0;
    border-top: 1px solid var(--border-strong);
  }

  hr.ProseMirror-selectednode,
  .ProseMirror-selectednode > :is(img, button) {
    outline: 2px solid var(--blue);
  }

  /* Stands for a picture that waits for a press. */
  span > button {
    min-height: 32px;
    padding: 4px 12px;
    border: 1px solid var(--border);
    border-radius: 8px;
    background: var(--bg-elevated);
    color: var(--text-secondary);
    font-size: 13px;
    vertical-align: middle;
    cursor: pointer;
  }

  img {
    max-width: 100%;
    vertical-align: middle;
  }

  a {
    color: var(--blue);
  }

  a,
  .tovane-mention-badge {
    cursor: pointer;
  }

  :is(a, .tovane-mention-badge):hover {
    text-decoration: underline;
  }

  ${taskStyle}
  ${tableStyle}
  ${codeStyle}

  ${markStyle}
`;
