/*
 * Turns parsed markdown nodes into React elements. Blocks pass through two levels of memoized
 * runs, then each node is drawn as marked text or by NodeView, which comes back here for its
 * children. The memo checks differ on purpose: runs compare their blocks by identity, which is
 * cheap, and nodes compare by structure, which catches blocks that were parsed anew but are equal.
 * Keys are positions, which holds as long as a text grows at its end.
 */
import { compareShallow, compareStructural } from "mobx";
import { createElement, memo, type ReactNode, useId } from "react";
import { type ElementNode, isElement, type MarkdownNode } from "#shared/sync/markdown/nodes.ts";
import { parseMarkdownFile } from "#shared/sync/markdown/parse-markdown.ts";
import { isMessageDeepLink } from "#shared/url/link-checks.ts";
import { ChipDisplayMode } from "../../components/links/link-context.ts";
import { ResourceChip } from "../../components/links/resource-chip.tsx";
import { CodeBlock } from "../code/code-block.tsx";
import { fromFile, type MarkdownFilePlace } from "../embeds/beside-file.ts";
import { isEmbeddableSource } from "../embeds/classify-embed.ts";
import { MarkdownEmbed } from "../embeds/markdown-embed.tsx";
import { markText } from "./find-marks.tsx";
import { MarkdownTable } from "./markdown-table.tsx";
import { StreamingCursor } from "./streaming-cursor.tsx";

/** A long text is drawn in runs of blocks, and these in shorter ones: a new word changes only the last of each. */
const runLengths = [192, 24];

/** A block keeps its place for good, so the browser keeps its nodes, and a selection in them. */
export function MarkdownBlocks({ blocks }: { blocks: readonly MarkdownNode[] }) {
  return drawRuns(blocks, 0);
}

/**
 * Level 0 cuts by 192, level 1 by 24, and at level 2 no length is left, so the nodes themselves
 * are drawn. 400 blocks make runs from 0, 192 and 384; the first holds 8 shorter runs, the last a
 * single one of 16 blocks.
 */
function drawRuns(blocks: readonly MarkdownNode[], level: number): ReactNode[] {
  const length = runLengths[level];
  if (!length) return drawNodes(blocks);
  const runs: ReactNode[] = [];
  for (let start = 0; start < blocks.length; start += length) {
    const run = blocks.slice(start, start + length);
    runs.push(<BlockRun key={start} blocks={run} level={level + 1} />);
  }
  return runs;
}

/**
 * Each slice is a new array, so the default check would redraw every run. The level is left out of
 * the comparison because it never changes at a given place.
 */
const BlockRun = memo(
  function BlockRun({ blocks, level }: { blocks: readonly MarkdownNode[]; level: number }) {
    return drawRuns(blocks, level);
  },
  (before, now) => compareShallow(before.blocks, now.blocks),
);

export function drawNodes(nodes: readonly MarkdownNode[]): ReactNode[] {
  return nodes.map((node, index) =>
    // biome-ignore lint/suspicious/noArrayIndexKey: a text grows at its end only
    node.type === "text" ? markText(node.text, node.marks) : <NodeView key={index} node={node} />,
  );
}

/** The last block is parsed anew for each word; its finished items, rows and links are not drawn anew. */
const NodeView = memo(
  function NodeView({ node }: { node: Exclude<MarkdownNode, { type: "text" }> }) {
    switch (node.type) {
      case "cursor":
        return <StreamingCursor />;
      case "image":
        // MarkdownFile is handed over as a component, so that an embed can draw a markdown file
        // with the same nodes as the text around it.
        return <MarkdownEmbed src={node.src} alt={node.alt} Markdown={MarkdownFile} />;
      case "code-block": {
        const { text, language, marks, hasCursor } = node;
        return <CodeBlock code={text} language={language} marks={marks} isStreaming={hasCursor} />;
      }
      case "element":
        return drawElement(node);
    }
  },
  ({ node: before }, { node: now }) => before === now || compareStructural(before, now),
);

/**
 * The place of the file is applied to the blocks after parsing and before drawing.
 */
function MarkdownFile({ text, ...place }: MarkdownFilePlace & { text: string }) {
  return drawNodes(fromFile(parseMarkdownFile(text).blocks, place));
}

function drawElement(node: ElementNode): ReactNode {
  const { tag, href, start, align } = node;
  // React throws when one of these void elements is given children, even an empty list, so they
  // leave before any are drawn.
  if (tag === "br" || tag === "hr") return createElement(tag);
  const children = drawNodes(node.children);
  switch (tag) {
    // Without an address only the content remains. A link to a message, or one without content,
    // gives the chip no children.
    case "a":
      if (!href) return children;
      return (
        <ResourceChip href={href}>
          {children.length > 0 && !isMessageDeepLink(href) ? children : undefined}
        </ResourceChip>
      );
    case "p":
      return drawParagraph(node, children);
    case "li":
      return drawItem(node, children);
    case "ul":
    case "ol": {
      // Asks whether the field exists, not whether it is true, so an unticked item counts. One
      // task is enough to mark the whole list.
      const hasTasks = node.children.some((item) => isElement(item, "li") && "checked" in item);
      const className = hasTasks ? "contains-task-list" : undefined;
      return createElement(tag, { start, className, dir: "auto" }, children);
    }
    case "table":
      return <MarkdownTable table={node}>{children}</MarkdownTable>;
    case "blockquote":
      return <blockquote dir="auto">{children}</blockquote>;
    default:
      return createElement(tag, align && { style: { textAlign: align } }, children);
  }
}

function drawParagraph(node: ElementNode, children: ReactNode): ReactNode {
  // A card is a block, which no paragraph may hold.
  if (node.children.some((child) => child.type === "image" && isEmbeddableSource(child.src))) {
    return <div style={{ marginBlock: 8 }}>{children}</div>;
  }
  // A link alone in its paragraph is shown as a block. The mode reaches the chips through context,
  // so the nearest provider decides.
  const isRow = isLinkRow(node);
  return (
    <p className={isRow ? "link-row" : undefined}>
      <ChipDisplayMode value={isRow ? "block" : "inline"}>{children}</ChipDisplayMode>
    </p>
  );
}

/**
 * If the item's link sits in a paragraph, the item itself says "inline", but the paragraph inside
 * it says "block" and wins.
 */
function drawItem(node: ElementNode, children: ReactNode): ReactNode {
  const content = (
    <ChipDisplayMode value={isLinkRow(node) ? "block" : "inline"}>{children}</ChipDisplayMode>
  );
  // Undefined means no task at all; false is a task that is not done.
  if (node.checked === undefined) return <li value={node.value}>{content}</li>;
  return <TaskItem isDone={node.checked}>{content}</TaskItem>;
}

function TaskItem({ isDone, children }: { isDone: boolean; children: ReactNode }) {
  // Ties the checkbox to its text with an id that is unique even when many items are on the page.
  const textId = useId();
  return (
    <li className="task-list-item">
      <input type="checkbox" checked={isDone} disabled aria-labelledby={textId} />
      <div id={textId}>{children}</div>
    </li>
  );
}

/** It holds one link and nothing else. */
function isLinkRow({ children }: ElementNode): boolean {
  // Blank text is ignored, so a link between spaces still counts, while "see" and a link do not. A
  // streaming cursor beside the link counts as content too.
  const shown = children.filter((child) => child.type !== "text" || child.text.trim());
  return shown.length === 1 && isElement(shown[0], "a");
}
