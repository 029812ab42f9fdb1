import type { ComponentType, ReactNode } from "react";
import styled from "styled-components";
import { fontSizes, spacing } from "../components/tokens/sizes.ts";

/** One family of controls: what a file in `sections/` exports as `section`. */
export interface GallerySection {
  title: string;
  Content: ComponentType;
}

const SampleName = styled.h3`
  margin-bottom: ${spacing.md}px;
  color: var(--text-muted);
  font-size: ${fontSizes.small}px;
  font-weight: 500;
`;

const SampleRow = styled.div`
  display: flex;
  flex-wrap: wrap;
  align-items: center;
  gap: ${spacing.lg}px;
`;

/** The variants and states of one control, under the control's name. */
export function Sample({ name, children }: { name: string; children: ReactNode }) {
  return (
    <div>
      <SampleName>{name}</SampleName>
      <SampleRow>{children}</SampleRow>
    </div>
  );
}
