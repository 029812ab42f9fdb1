import type { ReactNode } from "react";
import styled from "styled-components";
import { smoothCorners } from "../tokens/corners.ts";
import { oneLine } from "../tokens/one-line.ts";
import { openRow, RowOpener } from "./row-opener.tsx";

const padding = 12;

const Row = styled.div<{ $isBordered: boolean }>`
  display: flex;
  align-items: center;
  gap: 14px;
  padding: ${padding}px;
  ${({ $isBordered }) =>
    $isBordered
      ? "margin: 6px 0; border: 1px solid var(--border); background: var(--fill-faint);"
      : // Its text stands in line with that of the page.
        `margin: 0 -${padding}px;`}
  ${smoothCorners("18px")}

  &:has(> [data-opens-row]):hover {
    opacity: 0.85;
  }

  &:has(> [data-opens-row]:focus-visible) {
    box-shadow: inset 0 0 0 1px var(--border-visible);
  }
`;

const Title = styled.div`
  color: var(--text-primary);
  font-size: 15px;
  font-weight: 600;
  ${oneLine}
`;

const Subtitle = styled.div`
  color: var(--text-secondary);
  font-size: 12.5px;
  ${oneLine}
`;

interface CatalogListRowProps {
  leading: ReactNode;
  title: string;
  subtitle?: string;
  trailing?: ReactNode;
  bordered?: boolean;
  /** Says what a click does, where the title does not. */
  label?: string;
  onClick?: () => void;
}

export function CatalogListRow(props: CatalogListRowProps) {
  const { leading, title, subtitle, trailing, bordered = false, label, onClick } = props;
  return (
    <Row role="group" aria-label={title} $isBordered={bordered} onClick={openRow}>
      {leading}
      <RowOpener label={label} onOpen={onClick}>
        <Title title={title}>{title}</Title>
        {subtitle && <Subtitle title={subtitle}>{subtitle}</Subtitle>}
      </RowOpener>
      {trailing}
    </Row>
  );
}
