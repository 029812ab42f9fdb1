import { PlusIcon } from "@phosphor-icons/react/Plus";
import type { ReactNode } from "react";
import styled from "styled-components";
import { IconButton } from "../../components/button/icon-button.tsx";
import { raised } from "../../components/tokens/colors.ts";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { oneLine } from "../../components/tokens/one-line.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import { Tooltip } from "../../components/tooltip/tooltip.tsx";

// What the lists of the vault are made of, in both layouts.

export const Column = styled.div`
  display: flex;
  flex-direction: column;
  height: 100%;
  min-height: 0;
  border-right: 1px solid var(--border);
`;

const Header = styled.div`
  display: flex;
  flex: none;
  align-items: center;
  justify-content: space-between;
  gap: ${spacing.md}px;
  padding: ${spacing.lg}px ${spacing.lg}px ${spacing.md}px;
`;

const Title = styled.h2`
  min-width: 0;
  color: var(--text-primary);
  font-size: ${fontSizes.body}px;
  font-weight: 600;
  ${oneLine}
`;

export const Footer = styled.div`
  flex: none;
  padding: ${spacing.md}px ${spacing.lg}px;
  border-top: 1px solid var(--border);
  color: var(--text-muted);
  font-size: ${fontSizes.small}px;
`;

export function ColumnHeader({ title, children }: { title: string; children: ReactNode }) {
  return (
    <Header>
      <Title>{title}</Title>
      {children}
    </Header>
  );
}

interface AddButtonProps {
  label: string;
  shortcut?: string;
  onClick(): void;
}

export function AddButton({ label, shortcut, onClick }: AddButtonProps) {
  return (
    <Tooltip content={label} shortcut={shortcut} side="bottom">
      <IconButton $variant="plain" $size="sm" aria-label={label} onClick={onClick}>
        <PlusIcon size={14} />
      </IconButton>
    </Tooltip>
  );
}

export const Chips = styled.div`
  display: flex;
  flex: none;
  flex-wrap: wrap;
  align-items: center;
  gap: ${spacing.sm}px;
`;

/** Pressed while it is the filter. */
export const Chip = styled.button.attrs({ type: "button" })`
  max-width: 100%;
  height: 22px;
  padding: 0 ${spacing.md}px;
  border: 1px solid transparent;
  outline: none;
  background: var(--fill-faint);
  color: var(--text-secondary);
  font-size: 11px;
  font-weight: 500;
  ${oneLine}
  ${smoothCorners("9px")}

  &:hover {
    background: var(--fill-hover);
  }

  &[aria-pressed="true"] {
    background: ${raised("--bg-active")};
    color: var(--text-primary);
  }

  &:focus-visible {
    border-color: var(--border-visible);
  }
`;
