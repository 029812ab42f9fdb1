/*
 * Gives the settings their common look: a titled section with an optional description and action,
 * the rows inside its cards, and the titles of groups of rows. A section puts its header first and
 * its children below, evenly spaced by the grid.
 */
import type { ReactNode } from "react";
import styled from "styled-components";
import { PlainCardRow } from "../../components/page/card.ts";
import { PageDescription, SectionHeading } from "../../components/page/page-text.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";

/**
 * With a minimum of zero the column may become narrower than its content, so a long value cannot
 * widen the section.
 */
const Frame = styled.section`
  display: grid;
  grid-template-columns: minmax(0, 1fr);
  gap: ${spacing.lg}px;
`;

const Header = styled.header`
  display: flex;
  align-items: center;
  justify-content: space-between;
  gap: ${spacing.lg}px;
`;

/** Several stand in one `Card`. */
export const SettingRow = styled(PlainCardRow)`
  align-items: center;

  & + & {
    border-top: 1px solid var(--border);
  }
`;

/** Names the rows below it. */
export const GroupTitle = styled.h4`
  margin-bottom: ${spacing.md}px;
  color: var(--text-secondary);
  font-size: ${fontSizes.small}px;
  font-weight: 600;
`;

interface SectionProps {
  title: string;
  description?: ReactNode;
  /** Stands at the end of the header. */
  action?: ReactNode;
  children?: ReactNode;
}

/** One concern of the settings below its title. */
export function Section({ title, description, action, children }: SectionProps) {
  // The label gives the section element a name, by which screen readers list it as a region.
  return (
    <Frame aria-label={title}>
      <Header>
        <div>
          <SectionHeading>{title}</SectionHeading>
          {description && <PageDescription>{description}</PageDescription>}
        </div>
        {action}
      </Header>
      {children}
    </Frame>
  );
}
