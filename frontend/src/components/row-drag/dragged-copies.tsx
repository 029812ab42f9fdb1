import { observer } from "mobx-react-lite";
import type { ReactNode } from "react";
import { createPortal } from "react-dom";
import styled from "styled-components";
import type { RowDrag } from "./row-drag.ts";

/** It takes the pointer: nothing lights up below a drag, and its end is no click on an item. */
const Cover = styled.div`
  position: fixed;
  inset: 0;
  z-index: 1000;
  overflow: clip;
  cursor: grabbing;
  -webkit-app-region: no-drag;

  &:has(> [data-landing]) {
    pointer-events: none;
  }
`;

const Copies = styled.div`
  position: absolute;
  left: 0;
  display: flex;
  will-change: transform;

  && > * {
    flex: none;
    background: var(--tab-fill-current);
    box-shadow: inset 0 0 0 1px var(--border), 0 3px 10px rgb(0 0 0 / 0.22);
    color: var(--text-primary);
  }
`;

interface DraggedCopiesProps<Items> {
  drag: RowDrag<Items>;
  /** Draws what is lifted. The width is that of the item that was pressed. */
  draw(items: Items, width: number): ReactNode;
}

/** Copies of what is being dragged along a row. */
export const DraggedCopies = observer(function DraggedCopies<Items>(
  props: DraggedCopiesProps<Items>,
) {
  const { drag, draw } = props;
  if (!drag.lifted) return null;
  const { items, top, width } = drag.lifted;
  return createPortal(
    <Cover aria-hidden>
      <Copies ref={drag.floating} inert style={{ top, gap: drag.gap }}>
        {draw(items, width)}
      </Copies>
    </Cover>,
    document.body,
  );
});
