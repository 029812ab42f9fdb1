/*
 * Renders the full page for creating a space, or the waitlist in its place when the shell says so.
 * The form keeps no state of its own: name, error, busy flag and permission to submit live in the
 * shell store, and the language in the locale store. Typing writes to the store, the store decides
 * whether the button is enabled, and submitting calls the store, whose changes redraw the page.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import { PrimaryButton } from "../../components/button/button.tsx";
import { TextInput } from "../../components/field/text-input.ts";
import { FieldError, FieldLabel } from "../../components/form/field-parts.tsx";
import { Select } from "../../components/select/select.tsx";
import { tint } from "../../components/tokens/colors.ts";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { spacing } from "../../components/tokens/sizes.ts";
import { runtime } from "../../runtime.ts";
import { SpacePage } from "./space-page.tsx";
import { WaitlistView } from "./waitlist-view.tsx";

/**
 * The message is text from the store of unknown length, so even a long unbroken word may wrap
 * instead of widening the column.
 */
const Failure = styled(FieldError)`
  margin-bottom: ${spacing.md}px;
  padding: ${spacing.lg}px;
  background: ${tint("--error", 0.1)};
  overflow-wrap: anywhere;
  ${smoothCorners("var(--radius-xl)")}
`;

/**
 * Labels stretch so that their fields fill the form's width. The submit button gets its margin on
 * top of the column's gap, which sets it apart from the fields.
 */
const Form = styled.form`
  display: flex;
  flex-direction: column;
  gap: ${spacing.xl}px;

  label {
    align-items: stretch;
  }

  [type="submit"] {
    margin-top: ${spacing.md}px;
  }
`;

export const CreateSpacePage = observer(function CreateSpacePage() {
  // All four stores are read during render, which is what ties the page to their changes.
  const { locale, session, shell, space } = runtime;
  if (shell.showWaitlist) return <WaitlistView email={session.user?.email ?? ""} />;

  // While a request runs, this one flag locks both fields and gives the button its loading text.
  // When idle, the && yields false and the button shows its normal label.
  const isBusy = shell.isSubmittingCreateSpace;
  return (
    <SpacePage
      title={space.hasSpaces ? t`Create a space` : t`Create your first space`}
      text={t`A space is your project workspace. It has its own computer, browser profile, and drive.`}
    >
      {shell.createSpaceError && <Failure role="alert">{shell.createSpaceError}</Failure>}
      <Form
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and reload the page. As the
          // handler sits on the form, Enter in the name field takes the same path as the button,
          // and a disabled submit button blocks both.
          event.preventDefault();
          void shell.submitCreateSpace();
        }}
      >
        <FieldLabel label={t`Space name`}>
          <TextInput
            autoFocus
            id="space-name"
            placeholder={t`e.g. My Startup`}
            maxLength={64}
            disabled={isBusy}
            value={shell.createSpaceName}
            onChange={({ target }) => shell.setCreateSpaceName(target.value)}
          />
        </FieldLabel>
        <FieldLabel label={t`Language`}>
          <Select
            aria-label={t`Language`}
            disabled={isBusy}
            value={locale.currentLocale}
            options={locale.options.map(({ code, nativeLabel }) => ({
              value: code,
              label: nativeLabel,
            }))}
            onChange={(code) => locale.setLocale(code)}
          />
        </FieldLabel>
        <PrimaryButton
          fullWidth
          type="submit"
          $size="xl"
          disabled={!shell.canSubmitCreateSpace}
          loading={isBusy && t`Creating…`}
        >
          {t`Create space`}
        </PrimaryButton>
      </Form>
    </SpacePage>
  );
});
