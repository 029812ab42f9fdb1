/*
 * Shares the column measure and the small styled blocks of the thread's views. On both sides of a
 * wide column, the padding leaves 800px for the content. ErrorNote and Box extend Note and Stack,
 * and so follow any change to them.
 */
import styled from "styled-components";
import { fontSizes, spacing } from "../components/tokens/sizes.ts";

/** Transcript and composer share one column. */
export const columnPadding = `max(${spacing.xl}px, 50% - 400px)`;

export const Stack = styled.div`
  display: flex;
  flex-direction: column;
  gap: ${spacing.md}px;
`;

export const Line = styled.div`
  display: flex;
  flex-wrap: wrap;
  align-items: center;
  gap: ${spacing.md}px;
`;

export const Note = styled.div`
  color: var(--text-secondary);
  font-size: ${fontSizes.small}px;
`;

export const ErrorNote = styled(Note)`
  color: var(--error);
`;

export const Box = styled(Stack)`
  padding: ${spacing.lg}px;
  border: 1px solid var(--border);
  border-radius: 10px;
`;
