/*
 * Turns the text of a message into styled blocks, with search hits marked and, while an answer
 * streams, a cursor at its end. Both exported wrappers hand their text to `MarkdownPiece`, which
 * parses it with a stream object that it keeps between renders, then adds the marks, then the
 * cursor. Typed text takes a shorter way: it is parsed as plain text, marked and drawn without a
 * stream or cursor.
 */
import { memo, useMemo, useState } from "react";
import styled from "styled-components";
import { MarkdownStream } from "#shared/sync/markdown/markdown-stream.ts";
import { parsePlainText } from "#shared/sync/markdown/plain-text.ts";
import { type FindMatch, withFindMarks } from "./find-ranges.ts";
import { CompactMarkdownBody, MarkdownBody } from "./markdown-bodies.ts";
import { drawNodes, MarkdownBlocks } from "./markdown-nodes.tsx";
import { withCursor } from "./streaming-cursor.tsx";

const TypedText = styled.div`
  white-space: pre-wrap;
  unicode-bidi: plaintext;
`;

interface MarkdownProps {
  /**
   * The wrappers are memoised on their props by reference, so changing `text` inside the same
   * object does not by itself cause a redraw.
   */
  content: string | { text: string };
  isStreaming?: boolean;
}

interface MarkdownRendererProps extends MarkdownProps {
  findMatches?: readonly FindMatch[];
  /** For what a user has typed: only its links are read. */
  plainText?: boolean;
}

/** The text of a message. */
export const MarkdownRenderer = memo(function MarkdownRenderer({
  content,
  isStreaming = false,
  findMatches,
  plainText = false,
}: MarkdownRendererProps) {
  const text = textOf(content);
  return (
    <MarkdownBody data-selectable="true">
      {plainText ? (
        <TypedText>{drawNodes(withFindMarks(parsePlainText(text), findMatches))}</TypedText>
      ) : (
        <MarkdownPiece {...{ text, isStreaming, findMatches }} showsCursor={isStreaming} />
      )}
    </MarkdownBody>
  );
});

/** Thoughts and summaries. */
export const CompactStreamingMarkdown = memo(function CompactStreamingMarkdown({
  content,
  isStreaming,
  findMatches,
}: Omit<MarkdownRendererProps, "plainText">) {
  // `showsCursor` is not passed on, so this text has no cursor even while it streams.
  return (
    <CompactMarkdownBody data-selectable="true">
      <MarkdownPiece text={textOf(content)} {...{ isStreaming, findMatches }} />
    </CompactMarkdownBody>
  );
});

interface MarkdownPieceProps {
  text: string;
  isStreaming?: boolean;
  showsCursor?: boolean;
  findMatches?: readonly FindMatch[];
}

/** The blocks of a text, for an element that has `markdownBaseStyle`. */
export function MarkdownPiece({ text, isStreaming, showsCursor, findMatches }: MarkdownPieceProps) {
  // The initializer keeps one stream for as long as the piece is mounted, so growing and finished
  // reads go through the same object.
  const [stream] = useState(() => new MarkdownStream());
  // A change of `findMatches` alone reuses the parsed blocks. `isStreaming` is a dependency
  // because the end of streaming needs a finished read even when the text stays the same.
  const parsed = useMemo(
    () => (isStreaming ? stream.readGrowing(text) : stream.readFinished(text)),
    [stream, text, isStreaming],
  );
  const marked = withFindMarks(parsed, findMatches);
  // `withCursor` answers null when there is no text to stand behind, as with an empty answer, and
  // the marked blocks are then drawn as they are.
  return <MarkdownBlocks blocks={(showsCursor && withCursor(marked)) || marked} />;
}

function textOf(content: MarkdownProps["content"]): string {
  return typeof content === "string" ? content : content.text;
}
