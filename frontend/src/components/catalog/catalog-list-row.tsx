import type { ReactNode } from "react";
import styled from "styled-components";
import { ListRowText } from "../page/list-row.tsx";
import { smoothCorners } from "../tokens/corners.ts";
import { oneLine } from "../tokens/one-line.ts";
import { clickable } from "./clickable.ts";

const padding = 12;

const Row = styled.div<{ $isBordered: boolean }>`
  display: flex;
  align-items: center;
  gap: 14px;
  padding: ${padding}px;
  outline: none;
  ${({ $isBordered }) =>
    $isBordered
      ? "margin: 6px 0; border: 1px solid var(--border); background: var(--fill-faint);"
      : // Its text stands in line with that of the page.
        `margin: 0 -${padding}px;`}
  ${smoothCorners("18px")}

  &[role="button"]:hover {
    opacity: 0.85;
  }

  &:focus-visible {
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
    <Row $isBordered={bordered} aria-label={label} {...(onClick && clickable(onClick))}>
      {leading}
      <ListRowText>
        <Title title={title}>{title}</Title>
        {subtitle && <Subtitle title={subtitle}>{subtitle}</Subtitle>}
      </ListRowText>
      {trailing}
    </Row>
  );
}
