import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import { Button } from "../../components/button/button.tsx";
import { spacing } from "../../components/tokens/sizes.ts";
import { runtime } from "../../runtime.ts";

const Buttons = styled.div`
  display: flex;
  gap: ${spacing.md}px;
`;

/** Above the text, so that it covers nothing. */
const Row = styled(Buttons)`
  flex-wrap: wrap;
  align-items: center;
  color: var(--error);
  font-size: 13px;

  /* Where a longer text has no room beside the buttons, they stand below it. */
  > :first-child {
    flex: 1 1 max-content;
  }
`;

interface FailedDictationProps {
  input: object;
  /** Gets the keyboard back from the buttons, which go with their press. */
  onAnswer(): void;
}

/** Says that something was dictated and has no text, and offers to try again, or to give it up. */
export const FailedDictation = observer(function FailedDictation(props: FailedDictationProps) {
  const { input, onAnswer } = props;
  const failure = runtime.audio.failureFor(input);
  if (!failure) return null;
  const answer = (act: () => void) => () => {
    act();
    onAnswer();
  };
  return (
    <Row role="alert">
      <span>{failure.message}</span>
      <Buttons>
        <Button $size="sm" onClick={answer(failure.tryAgain)}>{t`Try again`}</Button>
        <Button $size="sm" onClick={answer(failure.discard)}>{t`Discard recording`}</Button>
      </Buttons>
    </Row>
  );
});
