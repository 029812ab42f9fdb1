/*
 * Two section headers of the same look: a plain one, and a button that reports clicks while the
 * caller keeps the open state.
 */
import type { ReactNode } from "react";
import styled, { css } from "styled-components";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";

/**
 * Shared so that both kinds line up. The plain header adds border-box itself, since its full width
 * plus padding would otherwise overflow; browsers size buttons that way by default.
 */
const headerStyle = css`
  display: flex;
  flex: none;
  align-items: center;
  justify-content: space-between;
  width: 100%;
  height: 36px;
  padding: 0 ${spacing.lg}px;
  color: var(--text-muted);
  font-size: ${fontSizes.body}px;
`;

/** Above a section that is always open. */
export const PlainSectionHeader = styled.header`
  ${headerStyle}
  box-sizing: border-box;
`;

const Header = styled.button`
  ${headerStyle}
  border: 0;
  outline: none;
  background: none;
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
  // The caller's onClick gets no mouse event.
  return (
    <Header type="button" aria-expanded={isOpen} onClick={() => onClick()}>
      {title}
      {trailing}
    </Header>
  );
}
