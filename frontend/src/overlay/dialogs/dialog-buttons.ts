import styled from "styled-components";
import { spacing } from "../../components/tokens/sizes.ts";

/** The answers of a dialog, at its right. */
export const DialogButtons = styled.div`
  display: flex;
  flex-wrap: wrap;
  justify-content: flex-end;
  gap: ${spacing.md}px;
  margin-top: ${spacing.xl}px;

  /* Enter presses that one, and may delete. */
  > :focus-visible {
    outline: 2px solid var(--text-primary);
    outline-offset: 2px;
  }
`;

/** Stays in view below a body that scrolls. */
export const DialogFooter = styled(DialogButtons)`
  flex: none;
  margin: 0;
  padding: ${spacing.lg}px ${spacing.xl}px;
  border-top: 1px solid var(--border);
`;

/** Spaces the texts, fields and answers of a dialog that asks for something. */
export const DialogForm = styled.form`
  display: grid;
  gap: ${spacing.xl}px;

  > ${DialogButtons} {
    margin: 0;
  }
`;
