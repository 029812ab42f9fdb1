/*
 * Shows a list of options and reports the picked id, or a cancel, through onAction. The focused
 * button is the only record of the current option: arrow keys and pointer movement both just move
 * the focus, and the focus style is the highlight. Enter therefore needs no handler, as the
 * browser turns it into a click on that button. New content puts the focus back on the first
 * option.
 */
import { ArrowRightIcon } from "@phosphor-icons/react/ArrowRight";
import { CopyIcon } from "@phosphor-icons/react/Copy";
import { LinkIcon } from "@phosphor-icons/react/Link";
import { type KeyboardEvent, useEffect, useRef } from "react";
import styled from "styled-components";
import { takeKeyboard } from "#shared/runtime/ground/page/focus.ts";
import { isComposingKey } from "#shared/runtime/ground/shortcuts/shortcut-keys.ts";
import { ModalHeader } from "../../components/modal/modal-header.tsx";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { oneLine } from "../../components/tokens/one-line.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import type { PanelContentProps } from "../panel-content.ts";

export interface PickerDialogOption {
  id: string;
  label: string;
  sublabel?: string;
  iconName?: string;
}

interface PickerDialogProps extends PanelContentProps {
  title: string;
  options: readonly PickerDialogOption[];
}

/**
 * The icon names that options may use; any other name draws no icon.
 */
const glyphs = { "arrow-right": ArrowRightIcon, copy: CopyIcon, link: LinkIcon };

const Options = styled.div`
  max-height: 320px;
  padding: ${spacing.md}px;
  overflow: auto;
`;

/**
 * There is no hover style, because a moving pointer focuses the option. A separate one could
 * highlight two options at once.
 */
const Option = styled.button`
  display: flex;
  align-items: center;
  gap: ${spacing.lg}px;
  width: 100%;
  padding: ${spacing.md}px;
  border: 0;
  background: transparent;
  color: var(--text-primary);
  font-size: ${fontSizes.body}px;
  text-align: left;
  ${smoothCorners("var(--radius-lg)")}

  &:focus {
    background: var(--fill-hover);
  }

  small {
    color: var(--text-muted);
    font-size: ${fontSizes.small}px;
  }
`;

const IconTile = styled.span`
  display: flex;
  flex: none;
  align-items: center;
  justify-content: center;
  width: 32px;
  height: 32px;
  background: var(--fill-subtle);
  ${smoothCorners("12px")}
`;

const Texts = styled.span`
  display: grid;
  min-width: 0;

  span {
    ${oneLine}
  }
`;

/** A list of which one option is picked. What has the keyboard is what Enter takes. */
export function PickerDialog({ title, options, onAction }: PickerDialogProps) {
  const list = useRef<HTMLDivElement>(null);
  // Compares by content, not by identity: a parent that passes a new array with equal options does
  // not restart the effect, which would throw the focus back to the first option.
  const content = JSON.stringify([title, options]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another content is another question
  useEffect(() => takeKeyboard(() => list.current?.querySelector("button")?.focus()), [content]);

  const onKeyDown = (event: KeyboardEvent) => {
    if (isComposingKey(event.nativeEvent)) return;
    // The handler sits on the list, so the focused element is normally one of its buttons, and its
    // siblings are the options before and after it.
    const option = document.activeElement;
    const actions: Record<string, () => void> = {
      Escape: () => onAction({ type: "cancel" }),
      // At the last option the next sibling is null and focus() does nothing, so the list does not
      // wrap round.
      ArrowDown: () => focus(option?.nextElementSibling),
      ArrowUp: () => focus(option?.previousElementSibling),
    };
    const action = actions[event.key];
    // Keys without an action keep their default, which Enter and Tab rely on.
    if (!action) return;
    // Keeps the arrow keys from also scrolling the list by themselves.
    event.preventDefault();
    action();
  };

  return (
    <>
      <ModalHeader title={title} onClose={() => onAction({ type: "cancel" })} />
      <Options ref={list} onKeyDown={onKeyDown}>
        {options.map(({ id, label, sublabel, iconName }) => (
          <Option
            key={id}
            type="button"
            // Not on entering: the arrow keys scroll options under a pointer that rests.
            onPointerMove={({ currentTarget }) => focus(currentTarget)}
            onClick={() => onAction({ type: "select", id })}
          >
            <OptionIcon name={iconName} />
            <Texts>
              <span>{label}</span>
              {sublabel && <small>{sublabel}</small>}
            </Texts>
          </Option>
        ))}
      </Options>
    </>
  );
}

function focus(option: Element | null | undefined) {
  if (option instanceof HTMLElement) option.focus();
}

function OptionIcon({ name = "" }: { name?: string }) {
  // An own-property check, so that a name such as "toString" is not found on the object's
  // prototype and drawn as a component.
  if (!Object.hasOwn(glyphs, name)) return null;
  const Glyph = glyphs[name as keyof typeof glyphs];
  return (
    <IconTile>
      <Glyph size={16} />
    </IconTile>
  );
}
