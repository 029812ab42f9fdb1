import { type MouseEvent, type ReactNode, useRef } from "react";
import styled from "styled-components";
import { ListRowText } from "../page/list-row.tsx";
import { useFocusNeighbor } from "../use-focus-neighbor.ts";

const Opener = styled.button`
  display: flex;
  flex: 1;
  flex-direction: column;
  min-width: 0;
  padding: 0;
  border: 0;
  outline: none;
  background: transparent;
  color: inherit;
  text-align: start;

  /* The row shows the focus, but for where the system sets the colours. */
  &:focus-visible {
    outline-offset: 2px;
  }
`;

interface RowOpenerProps {
  /** Says what a press does, where the text does not. */
  label?: string;
  onOpen?: () => void;
  children: ReactNode;
}

/**
 * The text of a row, which also opens it. The row itself is no button, since none can hold the others
 * that stand in it.
 */
export function RowOpener({ label, onOpen, children }: RowOpenerProps) {
  const opener = useRef<HTMLButtonElement>(null);
  useFocusNeighbor(opener, "[data-opens-row]");
  if (!onOpen) return <ListRowText>{children}</ListRowText>;
  return (
    <Opener ref={opener} type="button" aria-label={label} onClick={onOpen} data-opens-row="">
      {children}
    </Opener>
  );
}

/** For a row: a press beside its controls counts for the text. */
export function openRow({ currentTarget, target }: MouseEvent) {
  const isOnControl = (target as Element).closest("button, a, input");
  if (isOnControl || !currentTarget.contains(target as Node)) return;
  currentTarget.querySelector<HTMLElement>("[data-opens-row]")?.click();
}
