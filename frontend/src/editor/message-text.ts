/*
 * Converts messages between text and editor nodes, with a list of runs in the middle. Reading
 * splits the text at its mention links, then at line breaks, into one paragraph per line; writing
 * walks the nodes into runs and joins them.
 */
import { mentionMarkdownLink, stripMentionAt } from "#shared/url/mention-links.ts";
import {
  type EditorNode,
  findMentionLinks,
  parseMentionLink,
} from "#shared/url/parse-mention-link.ts";

interface MessageRef {
  url: string;
  label: string;
}

/** A message between its two forms, the text that is sent and the editor's document. */
export type MessageRun = { kind: "text"; text: string } | { kind: "ref"; ref: MessageRef };

export function parseMessageRuns(text: string): MessageRun[] {
  const runs: MessageRun[] = [];
  let read = 0;
  for (const { mention, start, end } of findMentionLinks(text)) {
    appendText(runs, text.slice(read, start));
    runs.push({
      kind: "ref",
      ref: { url: mention.url ?? "", label: stripMentionAt(mention.label) },
    });
    read = end;
  }
  appendText(runs, text.slice(read));
  return runs;
}

/** Every paragraph ends in a line break. */
export function documentToRuns(nodes: readonly EditorNode[], runs: MessageRun[] = []) {
  // The recursion passes the same array on, so nested content lands in document order.
  for (const { type, text, attrs, content = [] } of nodes) {
    if (type === "mention") {
      const { url = "", label = "" }: Partial<MessageRef> = attrs ?? {};
      runs.push({ kind: "ref", ref: { url, label } });
    }
    appendText(runs, text ?? "");
    documentToRuns(content, runs);
    if (type === "paragraph" || type === "hardBreak") appendText(runs, "\n");
  }
  return runs;
}

export function runsToText(runs: readonly MessageRun[]): string {
  return runs
    .map((run) => (run.kind === "text" ? run.text : mentionMarkdownLink(run.ref)))
    .join("");
}

export function serializeMessageDocument(content: readonly EditorNode[]): string {
  const text = runsToText(documentToRuns(content));
  // The break after the last paragraph comes from the walk and is dropped: "one" and an empty
  // paragraph give "one\n\n", then "one\n".
  return content.at(-1)?.type === "paragraph" ? text.slice(0, -1) : text;
}

/** A paragraph for each line: a key then lays out only its own. */
export function parseMessageDocument(text: string): EditorNode[] {
  // Starting with one empty line makes an empty text a single empty paragraph.
  const lines: EditorNode[][] = [[]];
  for (const node of parseInlineNodes(text)) {
    if (node.type === "hardBreak") lines.push([]);
    else lines.at(-1)?.push(node);
  }
  return lines.map((content) => ({ type: "paragraph", content }));
}

/** The text as the content of one paragraph. */
export function parseInlineNodes(text: string): EditorNode[] {
  return parseMessageRuns(text).flatMap<EditorNode>((run) => {
    if (run.kind === "ref") {
      return { type: "mention", attrs: parseMentionLink(run.ref.url, run.ref.label) ?? run.ref };
    }
    // Each piece gets a break in front and slice drops the first: "a\n\nb" becomes a, break,
    // break, b. Empty pieces add no text node, which ProseMirror would reject.
    return run.text
      .split(/\r\n?|\n/)
      .flatMap((line) => [{ type: "hardBreak" }, ...(line ? [{ type: "text", text: line }] : [])])
      .slice(1);
  });
}

/**
 * Extends the last text run in place, so neighbouring texts form one run, and an empty text never
 * starts one.
 */
function appendText(runs: MessageRun[], text: string) {
  const last = runs.at(-1);
  if (last?.kind === "text") last.text += text;
  else if (text) runs.push({ kind: "text", text });
}
