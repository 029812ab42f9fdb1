/*
 * Fills the room of a list or text with one centred note or a late spinner.
 */
import type { ReactNode } from "react";
import styled from "styled-components";
import { Spinner } from "../../components/spinner/spinner.tsx";
import { fadeIn } from "../../components/tokens/fade-in.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";

const Note = styled.div`
  display: flex;
  flex: 1;
  align-items: center;
  justify-content: center;
  min-height: 0;
  padding: ${spacing.xl}px;
  color: var(--text-muted);
  font-size: ${fontSizes.body}px;
  text-align: center;
  overflow-wrap: anywhere;

  &[role="alert"] {
    color: var(--error);
  }
`;

/** Most answers are there sooner, and a spinner would only flicker. */
const Late = styled.span`
  display: flex;
  animation: ${fadeIn} 150ms 300ms backwards;
`;

interface ListNoteProps {
  isLoading?: boolean;
  isError?: boolean;
  children?: ReactNode;
}

/** Stands where rows or a text would be. */
export function ListNote({ isLoading = false, isError = false, children }: ListNoteProps) {
  // Loading wins over the rest: an error or children passed along with it are not shown.
  if (isLoading) {
    return (
      <Note>
        <Late>
          <Spinner />
        </Late>
      </Note>
    );
  }
  // The alert role does two things: screen readers announce the text, and the style above colors
  // it as an error. With undefined React leaves the attribute out.
  return <Note role={isError ? "alert" : undefined}>{children}</Note>;
}
