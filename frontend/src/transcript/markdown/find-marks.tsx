import type { ReactNode } from "react";
import styled from "styled-components";
import type { MarkedRange } from "#shared/sync/markdown/nodes.ts";
import { tint } from "../../components/tokens/colors.ts";
import { type FindSpec, findRanges } from "./find-ranges.ts";

const FindMark = styled.mark<{ $isActive: boolean }>`
  border-radius: 3px;
  background: ${({ $isActive }) => tint("--warning", $isActive ? 0.45 : 0.32)};
  color: inherit;
  font: inherit;
`;

/** A text that is no markdown, with the hits of find marked. */
export function highlightText(text: string, specs: readonly FindSpec[]): ReactNode {
  return markText(text, findRanges(text, specs));
}

/** Of an active hit in several pieces, the first is the one that is scrolled to. */
export function markText(text: string, marks: readonly MarkedRange[] | undefined): ReactNode {
  if (!marks?.length) return text;
  let position = 0;
  const pieces = marks.flatMap(({ start, end, active, continues }) => {
    const before = text.slice(position, start);
    position = end;
    return [
      before,
      <FindMark
        key={start}
        $isActive={active}
        data-find-active={(active && !continues) || undefined}
      >
        {text.slice(start, end)}
      </FindMark>,
    ];
  });
  return [...pieces, text.slice(position)];
}
