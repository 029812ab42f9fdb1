import { type ReactNode, useEffect, useRef } from "react";
import styled, { css } from "styled-components";
import { isFocusNowhere } from "#shared/runtime/ground/page/focus.ts";
import { spacing } from "../../components/tokens/sizes.ts";

/** Around all that a dialog of the vault shows: analytics records none of it. */
export function PrivateContent({ children }: { children: ReactNode }) {
  return (
    <div data-private="" style={{ display: "contents" }}>
      {children}
    </div>
  );
}

const column = css`
  display: grid;
  gap: ${spacing.xl}px;
`;

const Form = styled.form`
  ${column}
`;

/** What can't be changed while the form is being sent is `inert` then. */
export const FormFields = styled.div`
  ${column}
`;

interface VaultFormProps {
  submitting: boolean;
  onSubmit(): void;
  children: ReactNode;
}

/** A form of which the browser keeps and checks nothing. */
export function VaultForm({ submitting, onSubmit, children }: VaultFormProps) {
  const lastFocused = useRef<HTMLElement | null>(null);

  // What can't be used while the form is sent loses the keyboard, unless a dialog keeps it. After a failure the user
  // goes on there.
  useEffect(() => {
    if (!submitting && isFocusNowhere()) lastFocused.current?.focus({ preventScroll: true });
  }, [submitting]);

  return (
    <Form
      autoComplete="off"
      spellCheck={false}
      onFocus={({ target }) => {
        lastFocused.current = target;
      }}
      onSubmit={(event) => {
        event.preventDefault();
        onSubmit();
      }}
    >
      {children}
    </Form>
  );
}
