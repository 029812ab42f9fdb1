import { t } from "@lingui/core/macro";
import { XIcon } from "@phosphor-icons/react/X";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import { Button } from "../../components/button/button.tsx";
import { IconButton } from "../../components/button/icon-button.tsx";
import { spacing } from "../../components/tokens/sizes.ts";
import { runtime } from "../../runtime.ts";

/** Above the text, so that it covers nothing. */
const Row = styled.div`
  display: flex;
  align-items: center;
  gap: ${spacing.md}px;
  color: var(--error);
  font-size: 13px;

  > :first-child {
    flex: 1;
  }
`;

/** Says that a dictation has no text, and offers to try again with what was said. */
export const FailedDictation = observer(function FailedDictation({ input }: { input: object }) {
  const { audio } = runtime;
  const failure = audio.failureFor(input);
  if (!failure) return null;
  return (
    <Row role="alert">
      <span>{failure.message}</span>
      <Button $size="sm" onClick={() => failure.tryAgain()}>{t`Try again`}</Button>
      <IconButton
        $variant="plain"
        $size="sm"
        aria-label={t`Dismiss`}
        onClick={() => audio.dismissFailure(input)}
      >
        <XIcon size={12} />
      </IconButton>
    </Row>
  );
});
