/*
 * Shows the code of an edited file in one of three extents: its last lines while it streams, its
 * first lines, or the whole of it. The first two trim their input to fixed limits before
 * CodeBlockView sees it. The whole is divided into pieces of sixty lines, each of which holds its
 * place with an empty box until the scroller comes near.
 */
import { memo, type RefObject, useEffect, useRef, useState } from "react";
import type { DiffLine } from "#shared/runtime/conversation/thread/display/file-edit-lines.ts";
import { CodeBlockView } from "../code/code-block-view.tsx";

/** More lines, and more characters of a long one, than the closed box has room for. */
const glimpseLines = 10;
const glimpseCharacters = 2000;
const linesInAPiece = 60;

export interface EditedCode {
  filename: string;
  code: string;
  diffMode?: "added";
  /** In place of the code. */
  diffLines?: readonly DiffLine[];
}

/** The newest lines of a file that is being written. */
export function CodeTail({ filename, code }: EditedCode) {
  // Characters are cut before lines, so a huge file is never split in full; the first line kept
  // may therefore begin in its middle.
  const lines = code.slice(-glimpseCharacters).split("\n").slice(-glimpseLines);
  return <CodeBlockView filename={filename} code={lines.join("\n")} isStreaming />;
}

export const CodeHead = memo(function CodeHead({ code, diffLines, ...look }: EditedCode) {
  const cut = (text: string) => text.slice(0, glimpseCharacters);
  // A head of ten lines can hold up to 2000 characters of each. The other fields of a diff line
  // are kept as they are.
  const head = diffLines?.slice(0, glimpseLines).map((line) => ({ ...line, text: cut(line.text) }));
  const lines = code.split("\n", glimpseLines).map(cut);
  return <CodeBlockView {...look} code={lines.join("\n")} diffLines={head} />;
});

type Scroller = RefObject<HTMLElement | null>;

/** In pieces, each of which is drawn when it nears the view: thousands of lines open as fast as ten. */
export const WholeCode = memo(function WholeCode(props: EditedCode & { scroller: Scroller }) {
  const { code, diffLines, ...rest } = props;
  // With diffLines the pieces get an empty code and are counted by the diff. For 130 lines they
  // hold 60, 60 and 10.
  const lines = diffLines ? [] : code.split("\n");
  const lineCount = diffLines?.length ?? lines.length;
  return Array.from({ length: Math.ceil(lineCount / linesInAPiece) }, (_, index) => {
    const from = index * linesInAPiece;
    const to = Math.min(from + linesInAPiece, lineCount);
    return (
      <Piece
        {...rest}
        key={from}
        code={lines.slice(from, to).join("\n")}
        diffLines={diffLines?.slice(from, to)}
        lineCount={to - from}
        isFirst={index === 0}
      />
    );
  });
});

interface PieceProps extends EditedCode {
  scroller: Scroller;
  lineCount: number;
  isFirst: boolean;
}

function Piece({ scroller, lineCount, isFirst, ...code }: PieceProps) {
  const room = useRef<HTMLDivElement>(null);
  const [isDrawn, setDrawn] = useState(isFirst);

  useEffect(() => {
    // After the switch to drawn, the cleanup has disconnected the observer and this return
    // prevents a new one, so a piece never goes back to an empty box.
    if (isDrawn || !room.current) return;
    // The margin adds one height of the scroller above and below. The ref is read here, in the
    // effect, because it is not yet set during the first render.
    const observer = new IntersectionObserver(
      (entries) => setDrawn(entries.some((entry) => entry.isIntersecting)),
      { root: scroller.current, rootMargin: "100% 0px" },
    );
    observer.observe(room.current);
    return () => observer.disconnect();
  }, [isDrawn, scroller]);

  if (isDrawn) return <CodeBlockView {...code} />;
  // Estimated from the line count, so the scrollbar has about its final length: 60 lines at 13px
  // take 60 * 1.5 * 13 = 1170px.
  const height = `calc(${lineCount} * 1.5 * var(--tool-body-size, 13px))`;
  return <div ref={room} style={{ height }} />;
}
