/*
 * A full-width button with a title on the left and any node on the right, whose open state stays
 * with the caller.
 */
import type { ReactNode } from "react";
import styled from "styled-components";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";

/**
 * With the outline removed, the brighter text is what shows keyboard focus.
 */
const Header = styled.button`
  display: flex;
  align-items: center;
  justify-content: space-between;
  width: 100%;
  height: 36px;
  padding: 0 ${spacing.lg}px;
  border: 0;
  outline: none;
  background: none;
  color: var(--text-muted);
  font-size: ${fontSizes.body}px;
  text-align: left;

  &:hover svg,
  &:focus-visible {
    color: var(--text-primary);
  }
`;

interface PanelSectionHeaderProps {
  title: string;
  isOpen: boolean;
  trailing: ReactNode;
  onClick(): void;
}

/** Opens and closes the section below it. */
export function PanelSectionHeader(props: PanelSectionHeaderProps) {
  const { title, isOpen, trailing, onClick } = props;
  // The wrapper keeps the mouse event from the caller, whose onClick is declared without
  // arguments.
  return (
    <Header type="button" aria-expanded={isOpen} onClick={() => onClick()}>
      {title}
      {trailing}
    </Header>
  );
}
