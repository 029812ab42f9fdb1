import styled from "styled-components";
import { Button } from "../components/button/button.tsx";

const TextButton = styled.button`
  max-width: 320px;
  border: none;
  background: none;
  color: var(--text-muted);
  font-size: 13px;

  &:is(:hover, :focus-visible) {
    color: var(--text-primary);
  }
`;

const Column = styled.div`
  display: flex;
  flex-direction: column;
  align-items: center;
  gap: 16px;
`;

const Text = styled.div`
  max-width: 260px;
  color: var(--text-muted);
  font-size: 13px;
  text-align: center;
`;

interface ErrorWithRetryProps {
  text: string;
  retryLabel: string;
  onRetry(): void;
  /** One line that is itself the button. */
  compact?: boolean;
  retryHint?: string;
}

export function ErrorWithRetry({
  text,
  retryLabel,
  onRetry,
  compact,
  retryHint,
}: ErrorWithRetryProps) {
  if (compact) {
    return (
      <TextButton
        type="button"
        onClick={() => onRetry()}
      >{`${text} ${retryHint ?? retryLabel}`}</TextButton>
    );
  }
  return (
    <Column>
      <Text>{text}</Text>
      <Button onClick={() => onRetry()}>{retryLabel}</Button>
    </Column>
  );
}
