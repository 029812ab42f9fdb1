/*
 * Supplies the layout pieces from which the cards of an app's management view are put together:
 * header row, footer, two-column detail list, titled group and a notice for empty places. The
 * pieces keep no state and draw what they are handed, so reading stores and handling clicks stays
 * with the callers. `Detail` renders a bare pair of name and value, so it has to sit inside
 * `Details`, whose grid puts the two into columns.
 */
import type { ReactNode } from "react";
import styled from "styled-components";
import { PageDescription, PageHeader, SectionHeading } from "../../../components/page/page-text.ts";
import { selectableTextStyle } from "../../../components/prose/selectable-text.ts";
import {
  bodyLineHeight,
  cardPadding,
  fontSizes,
  spacing,
} from "../../../components/tokens/sizes.ts";

const Row = styled.div`
  display: flex;
  flex-wrap: wrap;
  align-items: center;
  gap: ${spacing.lg}px;
  padding: ${cardPadding};
`;

/**
 * The minimum width follows the row: with 300px of room it is 120px, with 150px it is 98px.
 * Actions that no longer fit beside the texts wrap below them.
 */
const Texts = styled.div`
  flex: 1;
  min-width: min(120px, 100% - 52px);
  line-height: ${bodyLineHeight};
  overflow-wrap: anywhere;
`;

const Title = styled.div`
  color: var(--text-primary);
  font-size: ${fontSizes.body}px;
  font-weight: 600;
`;

const Subtitle = styled.div`
  color: var(--text-muted);
  font-size: ${fontSizes.small}px;
`;

interface CardHeaderRowProps {
  icon?: ReactNode;
  title: ReactNode;
  subtitle?: string;
  actions?: ReactNode;
}

/** The first row of each card of an app. */
export function CardHeaderRow({ icon, title, subtitle, actions }: CardHeaderRowProps) {
  return (
    <Row>
      {icon}
      <Texts>
        <Title>{title}</Title>
        {subtitle && <Subtitle>{subtitle}</Subtitle>}
      </Texts>
      {actions}
    </Row>
  );
}

/** What can be done with the thing that a card shows. */
export const CardFooter = styled.div`
  display: flex;
  flex-wrap: wrap;
  justify-content: flex-end;
  gap: ${spacing.md}px;
  padding: ${spacing.lg}px;
  border-top: 1px solid var(--border);
`;

const Group = styled.div`
  display: flex;
  flex-direction: column;
  gap: ${spacing.lg}px;
`;

interface CardGroupProps {
  title?: string;
  subtitle?: string;
  children: ReactNode;
}

export function CardGroup({ title, subtitle, children }: CardGroupProps) {
  return (
    <Group>
      <PageHeader>
        {title && <SectionHeading>{title}</SectionHeading>}
        {subtitle && <PageDescription>{subtitle}</PageDescription>}
      </PageHeader>
      {children}
    </Group>
  );
}

const Notice = styled.p`
  padding: ${spacing.xl}px;
  border: 1px dashed var(--border-visible);
  border-radius: var(--radius-sm);
  color: var(--text-muted);
  font-size: ${fontSizes.body}px;
  line-height: ${bodyLineHeight};
  text-align: center;
`;

/** Stands where there is nothing to show yet. */
export function EmptyNotice({ text }: { text: string }) {
  return <Notice>{text}</Notice>;
}

/** Names and values in two columns. */
export const Details = styled.dl`
  display: grid;
  grid-template-columns: minmax(88px, auto) minmax(0, 1fr);
  gap: ${spacing.md}px ${spacing.xl}px;
  padding: ${cardPadding};
  font-size: ${fontSizes.small}px;
  line-height: ${bodyLineHeight};
`;

const Name = styled.dt`
  display: flex;
  align-items: center;
  gap: ${spacing.field}px;
  color: var(--text-muted);
`;

/**
 * Both attribute selectors match on presence, whatever the value. The monospace rule reaches
 * descendants and not the element itself, which is why `Detail` puts its children into a `span`:
 * bare text would match nothing.
 */
const Value = styled.dd`
  overflow-wrap: anywhere;
  ${selectableTextStyle}

  &[data-code] * {
    font-family: var(--font-mono);
  }

  &[data-muted] {
    color: var(--text-muted);
  }
`;

interface DetailProps {
  icon: ReactNode;
  name: string;
  /** A path or a hash. */
  isCode?: boolean;
  isMuted?: boolean;
  children: ReactNode;
}

/**
 * False flags become `undefined`, so React leaves the attribute out; a literal `false` would be
 * written as `data-muted="false"` and still match the style.
 */
export function Detail({ icon, name, isCode, isMuted, children }: DetailProps) {
  // A fragment adds no element, so `dt` and `dd` are direct grid items. A wrapper around them
  // would fill a single cell.
  return (
    <>
      <Name>
        {icon}
        {name}
      </Name>
      <Value data-code={isCode || undefined} data-muted={isMuted || undefined}>
        <span>{children}</span>
      </Value>
    </>
  );
}
