import type { ComponentProps, ReactNode } from "react";
import styled from "styled-components";
import { spacing } from "../../components/tokens/sizes.ts";

/** Around all that a dialog of the vault shows: analytics records none of it. */
export function PrivateContent({ children }: { children: ReactNode }) {
  return (
    <div data-private="" style={{ display: "contents" }}>
      {children}
    </div>
  );
}

const Form = styled.form`
  display: grid;
  gap: ${spacing.xl}px;
`;

/** A form of which the browser keeps and checks nothing. While it is being sent, nothing can be changed. */
export function VaultForm({
  submitting,
  onSubmit,
  ...rest
}: ComponentProps<typeof Form> & { submitting: boolean }) {
  return (
    <Form
      {...rest}
      autoComplete="off"
      spellCheck={false}
      inert={submitting}
      onSubmit={(event) => {
        event.preventDefault();
        onSubmit?.(event);
      }}
    />
  );
}
