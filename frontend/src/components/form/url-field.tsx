/*
 * Shows a line of fixed text, an input and fixed text again, which looks like a single field. Each
 * typed text passes through the caller's `format` before it is reported, and the caret is put back
 * where the typing happened. Enter submits.
 */
import { type KeyboardEvent, type PointerEvent, useRef } from "react";
import styled from "styled-components";
import { isComposingKey } from "#shared/runtime/ground/shortcuts/shortcut-keys.ts";
import { filledFieldStyle } from "../field/field-style.ts";
import { controlSizeStyle } from "../tokens/sizes.ts";

const Field = styled.div`
  display: flex;
  align-items: center;
  width: 100%;
  min-width: 0;
  color: var(--text-muted);
  white-space: nowrap;
  cursor: text;
  ${filledFieldStyle}
  ${controlSizeStyle()}
`;

/**
 * Shrinks far more readily than the input, so in a narrow field the fixed parts are cut off first.
 */
const Fixed = styled.span`
  flex: 0 1000 auto;
  min-width: 0;
  overflow: hidden;
  text-overflow: ellipsis;
  user-select: none;
`;

const Input = styled.input`
  field-sizing: content;
  flex: 0 1 auto;
  min-width: 1ch;
  padding: 0;
  border: 0;
  outline: none;
  background: none;
  color: var(--text-primary);
  font: inherit;

  &:read-only {
    color: inherit;
  }
`;

interface UrlFieldProps {
  label: string;
  prefix: string;
  value: string;
  suffix: string;
  editable: boolean;
  /** What becomes of each text that is typed. */
  format(text: string): string;
  onChange(text: string): void;
  onSubmit(): void;
}

/** An address of which one part can be changed. */
export function UrlField(props: UrlFieldProps) {
  const { editable, format, label, onChange, onSubmit, prefix, suffix, value } = props;
  const input = useRef<HTMLInputElement>(null);

  const focusInput = (event: PointerEvent) => {
    // A press on the input itself keeps its usual effect of placing the caret.
    if (event.target === input.current) return;
    event.preventDefault();
    input.current?.focus();
  };
  // The caret goes behind the formatted form of what stood before it. If `format` drops spaces,
  // "my app" with the caret at 3 has "my " before it, which becomes "my": the text is "myapp" and
  // the caret 2. This needs a `format` that treats the start of a text alone as it does within the
  // whole.
  const type = (field: HTMLInputElement) => {
    const before = field.value.slice(0, field.selectionStart ?? undefined);
    const caret = format(before).length;
    // Written here, since the caret would jump to the end with a text that comes later.
    field.value = format(field.value);
    field.setSelectionRange(caret, caret);
    onChange(field.value);
  };
  const submit = (event: KeyboardEvent) => {
    // An Enter that confirms a composition belongs to the input method and must not submit.
    if (event.key !== "Enter" || isComposingKey(event.nativeEvent)) return;
    event.preventDefault();
    onSubmit();
  };
  return (
    <Field onPointerDown={focusInput}>
      <Fixed>{prefix}</Fixed>
      <Input
        ref={input}
        aria-label={label}
        autoCapitalize="off"
        autoComplete="off"
        spellCheck={false}
        readOnly={!editable}
        value={value}
        onChange={({ target }) => type(target)}
        onKeyDown={submit}
      />
      <Fixed>{suffix}</Fixed>
    </Field>
  );
}
