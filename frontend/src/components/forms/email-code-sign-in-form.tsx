/*
 * Renders signing in by email as two forms, one for the address and one for the code, and picks
 * between them by `step`. Address, code, error and loading flag all come in through props, and
 * each keystroke or press goes out through a callback, so nothing changes on screen until the
 * caller passes new props. The two steps are separate components: moving from one to the other
 * mounts a new field, which asks for the focus afresh. Within a step, the focus follows
 * `isLoading`, which disables the field during a request and gives it back afterwards.
 */
import { t } from "@lingui/core/macro";
import { AppleLogoIcon } from "@phosphor-icons/react/AppleLogo";
import { GoogleLogoIcon } from "@phosphor-icons/react/GoogleLogo";
import { type FormEvent, useLayoutEffect, useRef } from "react";
import styled from "styled-components";
import { WEBSITE_URL } from "#shared/build-settings/public-addresses.ts";
import { takeKeyboard } from "#shared/runtime/ground/page/focus.ts";
import { sanitizeVerificationCode } from "#shared/runtime/session/sign-in/verification-code.ts";
import type { SignInStep } from "#shared/types/account-panels.ts";
import { Button, PrimaryButton, SecondaryButton } from "../button/button.tsx";
import { TextInput } from "../field/text-input.ts";
import { fontSizes, spacing } from "../tokens/sizes.ts";
import { AuthFormHeader } from "./auth-form-header.tsx";
import { AuthFormError, AuthFormLayout } from "./auth-form-parts.ts";

const Form = styled.form`
  display: flex;
  flex-direction: column;
  gap: ${spacing.lg}px;
`;

/**
 * A plain string and not a component, so that Divider and LegalLinks can each paste it into their
 * own rules. Their `gap` works only because this sets `display: flex`.
 */
const smallPrint = `
  display: flex;
  align-items: center;
  justify-content: center;
  color: var(--text-muted);
  font-size: ${fontSizes.small}px;
`;

const Divider = styled.div`
  gap: ${spacing.lg}px;
  margin: ${spacing.sm}px 0;
  ${smallPrint}

  &::before,
  &::after {
    content: "";
    flex: 1;
    border-top: 1px solid var(--border);
  }
`;

const CodeInput = styled(TextInput)`
  font-weight: 600;
  letter-spacing: 0.25em;
  text-align: center;
`;

const Buttons = styled.div`
  display: flex;
  gap: ${spacing.md}px;

  & > * {
    flex: 1;
  }
`;

const LegalLinks = styled.div`
  gap: ${spacing.md}px;
  margin-top: ${spacing.lg}px;
  ${smallPrint}

  a {
    color: inherit;
    text-decoration: none;
  }

  a:hover,
  a:focus-visible {
    color: var(--text-primary);
    text-decoration: underline;
  }
`;

const CodePageLink = styled.a`
  color: var(--blue);
  text-align: center;
  overflow-wrap: anywhere;
`;

/** A button whose callback is left out is not shown. */
export interface EmailCodeSignInFormProps {
  step: SignInStep;
  email: string;
  code: string;
  error: string | null;
  /** Stands below the subtitle, as a link. */
  codePage?: string | null;
  /**
   * True while a request runs: it disables the field and the submit button, and its return to
   * false is what makes the field take the focus again.
   */
  isLoading: boolean;
  title: string;
  subtitle?: string;
  /**
   * Gets the text just as it was typed; blanks are trimmed only to decide whether the submit
   * button is enabled.
   */
  onSetEmail(email: string): void;
  onSetCode(code: string): void;
  onSendCode(): void;
  onVerifyCode(): void;
  onEmailStepBack?(): void;
  onCodeStepBack?(): void;
  onOpenEmailApp?(): void;
  onContinueWithApple?(): void;
  onContinueWithGoogle?(): void;
}

/** Asks for an address, then for the code that was sent there. Its caller keeps the state. */
export function EmailCodeSignInForm(props: EmailCodeSignInFormProps) {
  const { step, title, subtitle, codePage, error } = props;
  // Without it a browser offers neither keys nor a database.
  if (globalThis.isSecureContext === false) {
    // Neither step is rendered here, so no callback can run. The caller's title stays, but its
    // subtitle, code page and error give way to this one message.
    return (
      <AuthFormHeader
        title={title}
        subtitle={t`Tovane only works at an address that begins with "https://".`}
      />
    );
  }
  return (
    <AuthFormLayout>
      <AuthFormHeader title={title} subtitle={subtitle} />
      {codePage && (
        <CodePageLink href={codePage} target="_blank" rel="noopener noreferrer">
          {codePage}
        </CodePageLink>
      )}
      {error && <AuthFormError>{error}</AuthFormError>}
      {step === "email" ? <EmailStep {...props} /> : <CodeStep {...props} />}
    </AuthFormLayout>
  );
}

/**
 * With `noValidate` the browser doesn't check the address against `type="email"`. The form itself
 * holds back only a blank one: "  " keeps Continue disabled, while "abc" can be sent, so judging
 * the address is left to whoever handles `onSendCode`.
 */
function EmailStep(props: EmailCodeSignInFormProps) {
  const { email, isLoading, onContinueWithApple, onContinueWithGoogle } = props;
  const field = useFocusedField(isLoading);

  return (
    <Form noValidate onSubmit={submitTo(props.onSendCode)}>
      {onContinueWithApple && (
        <SecondaryButton $size="xl" fullWidth disabled={isLoading} onClick={onContinueWithApple}>
          <AppleLogoIcon size={17} weight="fill" />
          {t`Continue with Apple`}
        </SecondaryButton>
      )}
      {onContinueWithGoogle && (
        <SecondaryButton $size="xl" fullWidth disabled={isLoading} onClick={onContinueWithGoogle}>
          <GoogleLogoIcon size={17} weight="bold" />
          {t`Continue with Google`}
        </SecondaryButton>
      )}
      {(onContinueWithApple || onContinueWithGoogle) && <Divider>{t`or`}</Divider>}
      <TextInput
        ref={field}
        $size="lg"
        type="email"
        autoComplete="email"
        aria-label={t`Email`}
        placeholder="you@example.com"
        value={email}
        disabled={isLoading}
        onChange={(event) => props.onSetEmail(event.target.value)}
      />
      <Buttons>
        <BackButton onClick={props.onEmailStepBack} />
        <PrimaryButton $size="xl" type="submit" disabled={isLoading || !email.trim()}>
          {isLoading ? t`Sending...` : t`Continue`}
        </PrimaryButton>
      </Buttons>
      <LegalLinks>
        <LegalLink section="terms">{t`Terms of use`}</LegalLink>
        <span aria-hidden>·</span>
        <LegalLink section="privacy">{t`Privacy policy`}</LegalLink>
      </LegalLinks>
    </Form>
  );
}

function CodeStep(props: EmailCodeSignInFormProps) {
  const { code, isLoading, onSetCode, onOpenEmailApp } = props;
  const field = useFocusedField(isLoading);
  // Runs on each focus, also on the one that returns after a failed request. As the error is in
  // the props by then, the rejected code is selected and the next digit replaces it; without an
  // error the caret is left alone.
  const selectWrongCode = () => props.error && field.current?.select();
  // Decides which main button is shown. With `onOpenEmailApp` given, an empty field offers the
  // email app, and the first character typed swaps that for Verify. Without it, Verify stays and
  // is merely disabled.
  const isBlank = !code.trim();

  return (
    <Form onSubmit={submitTo(props.onVerifyCode)}>
      <CodeInput
        ref={field}
        $size="lg"
        inputMode="numeric"
        autoComplete="one-time-code"
        aria-label={t`Verification code`}
        value={code}
        disabled={isLoading}
        onFocus={selectWrongCode}
        onChange={(event) => onSetCode(event.target.value)}
        onPaste={(event) => {
          // Else the browser would insert the raw text too, and `onChange` would report it over
          // the sanitized code.
          event.preventDefault();
          // The pasted code takes the place of the whole value, not just of the selection, so
          // pasting over a half-typed code doesn't join the two.
          onSetCode(sanitizeVerificationCode(event.clipboardData.getData("text/plain")));
        }}
      />
      <Buttons>
        <BackButton onClick={props.onCodeStepBack} />
        {isBlank && onOpenEmailApp ? (
          <PrimaryButton $size="xl" onClick={onOpenEmailApp}>{t`Open email app`}</PrimaryButton>
        ) : (
          <PrimaryButton $size="xl" type="submit" disabled={isLoading || isBlank}>
            {isLoading ? t`Verifying...` : t`Verify`}
          </PrimaryButton>
        )}
      </Buttons>
    </Form>
  );
}

function BackButton({ onClick }: { onClick?(): void }) {
  // Without a handler this gives undefined, which renders nothing, and the other button in the row
  // then grows to its full width.
  return onClick && <Button $size="xl" onClick={onClick}>{t`Back`}</Button>;
}

function LegalLink({ section, children }: { section: string; children: string }) {
  // The section becomes the fragment of one shared page: "terms" leads to `/legal#terms` under the
  // website's address.
  return (
    <a href={`${WEBSITE_URL}/legal#${section}`} target="_blank" rel="noopener noreferrer">
      {children}
    </a>
  );
}

/**
 * Wraps a callback without parameters as a submit handler. Without `preventDefault` the browser
 * would send the form itself and load a new page, losing the state.
 */
function submitTo(onSubmit: () => void) {
  return (event: FormEvent) => {
    event.preventDefault();
    onSubmit();
  };
}

/** A field loses the focus while it is disabled, so it takes it again after each request. */
function useFocusedField(isDisabled: boolean) {
  const field = useRef<HTMLInputElement>(null);
  // False until the field first asks for the focus, so that on mounting it takes it from whatever
  // element has it.
  const hasHadIt = useRef(false);
  // At once, since whatever has the keyboard in a dialog's first frame gets what was typed for that before.
  useLayoutEffect(() => {
    // The user may write elsewhere since the code was accepted.
    const isElsewhere = hasHadIt.current && !document.activeElement?.contains(field.current);
    // After a request the focus usually rests on the body, which contains the field, so the field
    // takes it back. If the user has moved to another input, that one doesn't contain the field
    // and keeps the focus.
    if (isDisabled || isElsewhere) return;
    hasHadIt.current = true;
    // What `takeKeyboard` returns becomes the cleanup of the effect, which React runs before the
    // next change of `isDisabled` takes effect and on unmounting.
    return takeKeyboard(() => field.current?.focus());
  }, [isDisabled]);
  return field;
}
