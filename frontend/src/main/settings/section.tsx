import type { ReactNode } from "react";
import styled from "styled-components";
import { PageDescription, SectionHeading } from "../../components/page/page-text.ts";
import { spacing } from "../../components/tokens/sizes.ts";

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

interface SectionProps {
  title: string;
  description?: ReactNode;
  /** Stands at the end of the header. */
  action?: ReactNode;
  children?: ReactNode;
}

/** One concern of the settings below its title. */
export function Section({ title, description, action, children }: SectionProps) {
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
