/*
 * Draws an example as one large button in the shape of 16:9, with a preview that fills it and the
 * title on a dark label over the lower edge. It also offers an image that fills whatever
 * positioned box it is put in, such as that preview.
 */
import type { ReactNode } from "react";
import styled from "styled-components";
import { smoothCorners } from "../../../components/tokens/corners.ts";
import { fontSizes, spacing } from "../../../components/tokens/sizes.ts";

const Card = styled.button`
  position: relative;
  aspect-ratio: 16 / 9;
  overflow: hidden;
  border: 1px solid var(--border-strong);
  background: var(--bg-elevated);
  text-align: left;
  ${smoothCorners("var(--radius-lg)")}

  &:is(:hover, :focus-visible) {
    outline: 2px solid var(--accent);
  }
`;

/**
 * Being a size container makes cqw and cqh refer to this box: at 300px wide, 10cqw is 30px. Its
 * size comes from the inset, not from what is inside.
 */
const Preview = styled.span`
  position: absolute;
  inset: 0;
  container-type: size;
`;

const Title = styled.span`
  position: absolute;
  bottom: ${spacing.field}px;
  padding: ${spacing.xs}px ${spacing.md}px;
  border-radius: 10px;
  background: rgb(0 0 0 / 0.7);
  color: white;
  font-size: ${fontSizes.small}px;
`;

/** Covers the positioned element around it. */
export const Photo = styled.img.attrs({ alt: "", draggable: false })`
  position: absolute;
  inset: 0;
  width: 100%;
  height: 100%;
  object-fit: cover;
`;

interface ExampleCardProps {
  title: string;
  titleSide: "left" | "right";
  onClick(): void;
  /** Fills the card, and may take its sizes from it (`cqw`, `cqh`). */
  children: ReactNode;
}

export function ExampleCard({ title, titleSide, onClick, children }: ExampleCardProps) {
  // The preview is hidden from screen readers, so the title alone names the button.
  return (
    <Card type="button" onClick={onClick}>
      <Preview aria-hidden="true">{children}</Preview>
      <Title style={{ [titleSide]: spacing.field }}>{title}</Title>
    </Card>
  );
}
