import {
  type ComponentProps,
  type ReactNode,
  type RefObject,
  useEffectEvent,
  useLayoutEffect,
  useRef,
} from "react";
import styled from "styled-components";
import { Unseen } from "../unseen.ts";
import { useRowsInView } from "./use-rows-in-view.ts";

const Scroller = styled.div`
  flex: 1;
  min-height: 0;
  overflow-y: auto;
  overflow-anchor: none;
`;

interface RowListProps<Row> extends Omit<ComponentProps<"div">, "children" | "ref"> {
  ref?: RefObject<HTMLDivElement | null>;
  rows: readonly Row[];
  /** All are equally high. */
  rowHeight: number;
  keyOf(row: Row): string;
  /** When this changes, its row is scrolled into view. */
  currentKey: string | null;
  /** For a list without the keyboard, which other elements have: a screen reader says this of the current row. */
  speechOf?(row: Row): string;
  children(row: Row, index: number): ReactNode;
}

/** A list of any length, of which the rows in view are drawn. */
export function RowList<Row>({
  rows,
  rowHeight,
  keyOf,
  currentKey,
  speechOf,
  children,
  ref,
  ...rest
}: RowListProps<Row>) {
  const ownRef = useRef<HTMLDivElement>(null);
  const scroller = ref ?? ownRef;
  const { start, end } = useRowsInView(scroller, rowHeight);
  const paddingTop = Math.min(start, rows.length) * rowHeight;

  const isCurrent = (row: Row) => keyOf(row) === currentKey;

  const showCurrent = useEffectEvent((list: HTMLDivElement) => {
    const index = rows.findIndex(isCurrent);
    if (index === -1) return;
    const highest = index * rowHeight;
    const lowest = highest + rowHeight - list.clientHeight;
    list.scrollTop = Math.min(highest, Math.max(lowest, list.scrollTop));
  });
  useLayoutEffect(() => {
    if (currentKey !== null && scroller.current) showCurrent(scroller.current);
  }, [scroller, currentKey]);

  return (
    <>
      <Scroller {...rest} ref={scroller}>
        <div role="presentation" style={{ height: rows.length * rowHeight, paddingTop }}>
          {rows.slice(start, end).map((row, index) => children(row, start + index))}
        </div>
      </Scroller>
      {speechOf && <Unseen role="status">{rows.filter(isCurrent).map(speechOf)}</Unseen>}
    </>
  );
}
