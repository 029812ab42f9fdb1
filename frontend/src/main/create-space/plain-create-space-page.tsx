/*
 * A smaller form for creating a space that stands without the surrounding page and has no choice
 * of language. It works on the same shell state as the full page, so the name, error and busy flag
 * are shared between the two. Being on the waitlist does not replace the form here but adds a line
 * under it.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import { PlainButton, PrimaryButton } from "../../components/button/button.tsx";
import { TextInput } from "../../components/field/text-input.ts";
import { FieldCaption, FieldError, FieldLabel } from "../../components/form/field-parts.tsx";
import { spacing } from "../../components/tokens/sizes.ts";
import { runtime } from "../../runtime.ts";

/**
 * The maximum width keeps 16px free on either side of a narrow window: at 340px the form is 308px
 * wide, from 352px on its full 320px.
 */
const Form = styled.form`
  display: flex;
  flex-direction: column;
  gap: ${spacing.lg}px;
  width: 320px;
  max-width: calc(100vw - 32px);
  margin: auto;
`;

const Title = styled.h1`
  margin-bottom: ${spacing.md}px;
  font-size: 20px;
  font-weight: 600;
`;

/**
 * Error and waitlist note are independent conditions, so both can show at once, above the button.
 */
export const PlainCreateSpacePage = observer(function PlainCreateSpacePage() {
  const { shell } = runtime;
  return (
    <Form
      data-allow-shell-tab-focus="true"
      onSubmit={(event) => {
        // Keeps the browser from reloading the page with its own submit; the store does the
        // sending.
        event.preventDefault();
        void shell.submitCreateSpace();
      }}
    >
      <Title>{t`Create a space`}</Title>
      <FieldLabel label={t`Space name`}>
        <TextInput
          autoFocus
          $size="lg"
          value={shell.createSpaceName}
          onChange={({ target }) => shell.setCreateSpaceName(target.value)}
        />
      </FieldLabel>
      {shell.createSpaceError && <FieldError role="alert">{shell.createSpaceError}</FieldError>}
      {shell.showWaitlist && (
        <FieldCaption>{t`There is no room for a new space right now.`}</FieldCaption>
      )}
      <PrimaryButton
        fullWidth
        type="submit"
        $size="lg"
        disabled={!shell.canSubmitCreateSpace}
        loading={shell.isSubmittingCreateSpace}
      >
        {t`Create space`}
      </PrimaryButton>
      <PlainButton fullWidth onClick={() => shell.cancelCreateSpace()}>{t`Go back`}</PlainButton>
    </Form>
  );
});
