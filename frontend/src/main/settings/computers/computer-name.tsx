import { t } from "@lingui/core/macro";
import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import styled from "styled-components";
import { isComposingKey } from "#shared/runtime/ground/shortcuts/shortcut-keys.ts";
import { maxNameLength } from "#shared/types/typed-name.ts";
import { usePageEnd } from "../../../components/field/use-page-end.ts";
import { useFirstEscape } from "../../../components/shortcut/use-first-escape.ts";
import { smoothCorners } from "../../../components/tokens/corners.ts";
import { oneLine } from "../../../components/tokens/one-line.ts";
import { fontSizes } from "../../../components/tokens/sizes.ts";

const Name = styled.h4`
  color: var(--text-primary);
  font-size: ${fontSizes.body}px;
  font-weight: 400;
  line-height: 20px;
  ${oneLine}
`;

/** Its text stands where the name stood. */
const NameInput = styled.input`
  box-sizing: content-box;
  width: 100%;
  max-width: 320px;
  height: 20px;
  margin: 0 0 0 -6px;
  padding: 0 6px;
  border: 0;
  outline: none;
  background: var(--fill-subtle);
  box-shadow: inset 0 0 0 1px var(--border-visible);
  color: var(--text-primary);
  font-size: ${fontSizes.body}px;
  ${smoothCorners("var(--radius-sm)")}
`;

interface ComputerNameProps {
  name: string;
  isEditing: boolean;
  /** Gets the new name, or null when the old one stays. `byKey` says that the keyboard is left without a place. */
  onEnd(name: string | null, byKey: boolean): void;
}

/** The name of a computer, which is edited in its place. */
export function ComputerName({ name, isEditing, onEnd }: ComputerNameProps) {
  if (isEditing) return <NameField name={name} onEnd={onEnd} />;
  return <Name>{name}</Name>;
}

function NameField({ name, onEnd }: Omit<ComputerNameProps, "isEditing">) {
  // Another member may give it a new name meanwhile.
  const [before] = useState(name);
  const [draft, setDraft] = useState(name);
  const input = useRef<HTMLInputElement>(null);
  useEffect(() => input.current?.select(), []);

  // The field loses the keyboard once more as it goes.
  const hasEnded = useRef(false);
  const end = (newName: string, byKey: boolean) => {
    if (hasEnded.current) return;
    hasEnded.current = true;
    onEnd(newName && newName !== before && newName !== name ? newName : null, byKey);
  };
  useFirstEscape(() => end(before, true));
  usePageEnd(() => end(draft.trim(), false));
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== "Enter" || isComposingKey(event.nativeEvent)) return;
    // It would also press the button that gets the keyboard now.
    event.preventDefault();
    end(draft.trim(), true);
  };

  return (
    <NameInput
      ref={input}
      aria-label={t`Computer name`}
      maxLength={maxNameLength}
      value={draft}
      onChange={({ target }) => setDraft(target.value)}
      // Who looks at another window goes on in the name.
      onBlur={({ target }) => target !== document.activeElement && end(draft.trim(), false)}
      onKeyDown={onKeyDown}
    />
  );
}
