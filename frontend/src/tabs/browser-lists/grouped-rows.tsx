/*
 * Draws a long list by rendering just the rows near the view and standing in for the others with
 * padding and height. The scroll position, read through the caller's ref, gives the range of items
 * to draw. Headings and rows differ in height, so offsets are computed from the indexes of the
 * headings.
 */
import { type ComponentProps, type ReactNode, type RefObject, useMemo } from "react";
import styled from "styled-components";
import { useRowsInView } from "../../components/list/use-rows-in-view.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import { pageInset } from "./list-page.tsx";

const headerHeight = 36;
const spareRows = 11;

const Scroller = styled.div`
  flex: 1;
  min-height: 0;
  overflow-y: auto;
  overflow-anchor: none;
`;

/**
 * `content-box` keeps padding out of the height. The two inline values then add up to the full
 * list, plus 32px at the end, wherever the view is.
 */
const Sizer = styled.div`
  box-sizing: content-box;
  width: calc(100cqw - 2 * ${pageInset});
  margin-left: ${pageInset};
  padding-bottom: 32px;
`;

const Header = styled.h3`
  display: flex;
  align-items: flex-end;
  height: ${headerHeight}px;
  padding: 0 ${spacing.md}px ${spacing.field}px;
  color: var(--text-secondary);
  font-size: ${fontSizes.small}px;
  font-weight: 600;
  user-select: none;
`;

type GroupHeader = { kind: "header"; label: string; key: string };

interface GroupedRowsProps<Row> extends Omit<ComponentProps<"div">, "children" | "ref"> {
  ref: RefObject<HTMLDivElement | null>;
  items: readonly (GroupHeader | Row)[];
  rowHeight: number;
  children(row: Row): ReactNode;
}

/** A list of any length under a few headings, of which the part in view is drawn. */
export function GroupedRows<Row extends { kind: string; key: string }>({
  ref,
  items,
  rowHeight,
  children,
  ...rest
}: GroupedRowsProps<Row>) {
  // The headings are lower than the rows, which the spare rows make up for.
  const { start, end } = useRowsInView(ref, rowHeight, spareRows);
  // Worked out again when `items` is another array; one changed in place would keep old indexes.
  const headers = useMemo(
    () => items.flatMap((item, index) => (isHeader(item) ? index : [])),
    [items],
  );
  // The height of all items before `index`. With a heading first and 52px rows, `heightTo(3)` is 3
  // * 52 - 1 * 16 = 140, which is 36 + 52 + 52.
  const heightTo = (index: number) => {
    const before = headers.filter((header) => header < index).length;
    return Math.min(index, items.length) * rowHeight - before * (rowHeight - headerHeight);
  };
  return (
    <Scroller {...rest} ref={ref}>
      <Sizer
        style={{ height: heightTo(items.length) - heightTo(start), paddingTop: heightTo(start) }}
      >
        {items
          .slice(start, end)
          .map((item) =>
            isHeader(item) ? <Header key={item.key}>{item.label}</Header> : children(item),
          )}
      </Sizer>
    </Scroller>
  );
}

function isHeader(item: { kind: string }): item is GroupHeader {
  return item.kind === "header";
}
