import { MagnifyingGlassIcon } from "@phosphor-icons/react/MagnifyingGlass";
import { type ComponentProps, useLayoutEffect, useRef } from "react";
import styled from "styled-components";
import { oneLine } from "../../components/tokens/one-line.ts";

const Row = styled.label`
  display: flex;
  flex: none;
  align-items: center;
  gap: 10px;
  padding: 0 16px;
  border-bottom: 1px solid var(--border);
  color: var(--text-muted);

  input {
    flex: 1;
    min-width: 0;
    height: 48px;
    border: 0;
    outline: none;
    background: none;
    color: var(--text-primary);
    font: inherit;
    font-size: 14px;

    &::placeholder {
      color: var(--text-muted);
    }
  }
`;

export const SectionHeading = styled.div`
  padding: 6px 10px 4px;
  color: var(--text-muted);
  font-size: 11px;
  font-weight: 600;
  ${oneLine}
`;

/** The line that filters the list below it. It has the keyboard from its first frame on. */
export function SearchRow({ children, ...input }: ComponentProps<"input">) {
  const field = useRef<HTMLInputElement>(null);
  useLayoutEffect(() => {
    const focus = () => field.current?.focus({ preventScroll: true });
    focus();
    // A dialog below holds on to the focus until this one stands.
    const timer = setTimeout(focus);
    return () => clearTimeout(timer);
  }, []);

  return (
    <Row>
      <MagnifyingGlassIcon size={16} />
      <input
        ref={field}
        aria-label={input.placeholder}
        autoComplete="off"
        spellCheck={false}
        {...input}
      />
      {children}
    </Row>
  );
}
