import { type KeyboardEvent, type MouseEvent, useRef } from "react";
import styled from "styled-components";
import { isComposingKey } from "#shared/runtime/ground/shortcuts/shortcut-keys.ts";
import { filledFieldStyle } from "../field/field-style.ts";
import { TextInput } from "../field/text-input.ts";
import { controlSizeStyle } from "../tokens/sizes.ts";

const Row = styled.div`
  display: flex;
  align-items: center;
  overflow: auto hidden;
  color: var(--text-primary);
  white-space: pre;
  cursor: text;
  scrollbar-width: none;
  ${filledFieldStyle}
  ${controlSizeStyle("md")}
`;

const Fixed = styled.span`
  opacity: 0.65;
`;

/** As wide as the text, of which it holds an unseen copy beneath the input. */
const Sizer = styled.span`
  display: inline-grid;
  flex: none;
  min-width: 1ch;

  &::after {
    content: attr(data-text);
    visibility: hidden;
  }

  &::after,
  input {
    grid-area: 1 / 1;
  }

  input {
    height: auto;
    padding: 0;
    border: 0;
    background: transparent;
  }
`;

interface InlineEditableFieldProps {
  /** The name of the input for those who do not see it. */
  label: string;
  prefix: string;
  value: string;
  suffix: string;
  editable: boolean;
  onChange: (value: string) => void;
  onSubmit: () => void;
}

/** One line of which only the middle can be edited, such as an address with a name of one's own. */
export function InlineEditableField(props: InlineEditableFieldProps) {
  const { label, prefix, value, suffix, editable, onChange, onSubmit } = props;
  const input = useRef<HTMLInputElement>(null);

  const focusInput = (event: MouseEvent) => {
    if (event.target === input.current) return;
    event.preventDefault();
    input.current?.focus();
  };
  const onKeyDown = ({ key, nativeEvent }: KeyboardEvent) => {
    if (key === "Enter" && !isComposingKey(nativeEvent)) onSubmit();
  };

  return (
    <Row onMouseDown={focusInput}>
      <Fixed>{prefix}</Fixed>
      <Sizer data-text={value}>
        <TextInput
          ref={input}
          size={1}
          aria-label={label}
          value={value}
          readOnly={!editable}
          spellCheck={false}
          onChange={({ target }) => onChange(target.value)}
          onKeyDown={onKeyDown}
        />
      </Sizer>
      <Fixed>{suffix}</Fixed>
    </Row>
  );
}
