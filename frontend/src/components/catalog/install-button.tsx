/*
 * Shows a round button with a plus, or a check mark of the same shape once the item is installed.
 */
import { CheckIcon } from "@phosphor-icons/react/Check";
import { PlusIcon } from "@phosphor-icons/react/Plus";
import type { ComponentProps } from "react";
import styled from "styled-components";

const Round = styled.button`
  display: inline-flex;
  flex: none;
  align-items: center;
  justify-content: center;
  width: 30px;
  height: 30px;
  border: 1px solid var(--border);
  border-radius: 50%;
  outline: none;
  background: var(--fill-faint);
  color: var(--text-primary);

  &:hover:enabled {
    background: var(--fill-hover);
  }

  &:focus-visible {
    border-color: var(--border-visible);
  }

  &:disabled {
    opacity: 0.55;
  }
`;

/**
 * Drawn as a `span`, which never matches `:enabled`, so the hover rule of `Round` does not reach
 * it.
 */
const Installed = styled(Round)`
  color: var(--text-muted);
`;

interface InstallButtonProps extends ComponentProps<"button"> {
  installed?: boolean;
}

/** Offers an item of a catalogue; on one that is installed there is nothing to press. */
export function InstallButton({ installed = false, ...rest }: InstallButtonProps) {
  if (installed) {
    // Of the caller's props only the label is kept: the mark takes no click handler or focus, and
    // as an image it needs the label for its name.
    return (
      <Installed as="span" role="img" aria-label={rest["aria-label"]}>
        <CheckIcon size={14} />
      </Installed>
    );
  }
  return (
    <Round type="button" {...rest}>
      <PlusIcon size={14} />
    </Round>
  );
}
