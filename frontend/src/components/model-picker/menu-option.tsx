/*
 * Draws the inside of one choice in a menu: a label, an explanation below it, and a check mark at
 * the end when it is chosen. The element around it is the caller's and takes `menuOptionStyle`,
 * whose flex row sets the texts and the check side by side.
 */
import { CheckIcon } from "@phosphor-icons/react/Check";
import type { ReactNode } from "react";
import styled, { css } from "styled-components";
import { composerMenuItem } from "../menu/composer-menu-style.ts";
import { fontSizes, spacing } from "../tokens/sizes.ts";

/** For the element around a `MenuOption`. */
export const menuOptionStyle = css`
  ${composerMenuItem}
  display: flex;
  align-items: center;
  gap: 10px;
  width: 100%;
  padding: ${spacing.md}px ${spacing.lg}px;
  color: var(--text-primary);
  font-size: ${fontSizes.body}px;
  line-height: 1.35;
  text-align: left;
  cursor: default;
  user-select: none;
`;

const Texts = styled.span`
  display: grid;
  flex: 1;
`;

const Description = styled.span`
  color: var(--text-muted);
  font-size: ${fontSizes.small}px;
`;

interface MenuOptionProps {
  label: ReactNode;
  description: string;
  isChecked: boolean;
}

/** One of several values to choose from, with what it means. */
export function MenuOption({ label, description, isChecked }: MenuOptionProps) {
  // A fragment, so texts and check become direct flex children of the caller's element. An empty
  // description draws no second line.
  return (
    <>
      <Texts>
        <span>{label}</span>
        {description && <Description>{description}</Description>}
      </Texts>
      {isChecked && <CheckIcon weight="bold" size={14} />}
    </>
  );
}
