/*
 * Renders what an opened secret holds as labelled boxes: one box per shown field, or a single box
 * for a whole body. Both paths end in the same box component, which gets finished text and knows
 * nothing of masking. Which value is visible, being copied, being revealed or has failed is read
 * from the shared `OpenSecret` by field key. The buttons call back into that object and the
 * observers redraw from it, so the components here keep no state of their own.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import type { ReactNode } from "react";
import styled from "styled-components";
import { humanizeFieldKey } from "#shared/runtime/control/vault/field-types.ts";
import { bodyKey, type OpenSecret } from "#shared/runtime/control/vault/open-secret.ts";
import {
  bodyText,
  MASKED_SECRET_VALUE,
  type SecretRecord,
} from "#shared/runtime/control/vault/secret-record.ts";
import { shownValue } from "#shared/runtime/control/vault/shown-value.ts";
import type { SecretField } from "#shared/types/secret.ts";
import { PlainButton } from "../../components/button/button.tsx";
import { filledFieldStyle } from "../../components/field/field-style.ts";
import { FieldCaption, FieldError, FieldGroup } from "../../components/form/field-parts.tsx";
import { PageDescription } from "../../components/page/page-text.ts";
import { Spinner } from "../../components/spinner/spinner.tsx";
import { controlSizes, fontSizes, spacing } from "../../components/tokens/sizes.ts";
import { TotpCodeView } from "./totp-code-view.tsx";

const Values = styled.div`
  display: grid;
  gap: ${spacing.xl}px;
`;

const Box = styled.div`
  --field-radius: ${controlSizes.md.radius};
  position: relative;
  ${filledFieldStyle}
`;

/**
 * `pre-wrap` keeps the line breaks of a value, `anywhere` lets a long token without spaces wrap
 * inside the box, and past 300px the text scrolls instead of pushing the next fields away.
 */
const Text = styled.div`
  min-height: ${controlSizes.md.height - 2}px;
  max-height: 300px;
  padding: 6px ${controlSizes.md.paddingX}px;
  overflow-y: auto;
  color: var(--text-primary);
  font-size: ${fontSizes.body}px;
  line-height: 18px;
  white-space: pre-wrap;
  overflow-wrap: anywhere;
  user-select: text;

  &[data-muted] {
    color: var(--text-muted);
  }

  &[data-code] {
    font-family: var(--font-mono);
    font-size: ${fontSizes.small}px;
  }
`;

/** Stays in the document, so that Tab finds it. */
const Actions = styled.div`
  position: absolute;
  top: 3px;
  right: 4px;
  display: flex;
  align-items: center;
  gap: ${spacing.xs}px;
  height: 24px;
  padding-left: ${spacing.sm}px;
  border-radius: 8px;
  background: var(--bg-elevated);
  color: var(--text-secondary);
  font-size: ${fontSizes.small}px;
  opacity: 0;

  ${Box}:hover &,
  &:focus-within,
  &[data-busy] {
    opacity: 1;
  }
`;

const Busy = styled.span`
  display: inline-flex;
  align-items: center;
  gap: ${spacing.field}px;
  padding: 0 ${spacing.md}px;
`;

/** Under a state they keep the keyboard. */
const Buttons = styled.span`
  display: inline-flex;

  &[data-covered] {
    position: absolute;
    opacity: 0;
    pointer-events: none;
  }
`;

interface SecretValuesProps {
  opened: OpenSecret;
  secret: SecretRecord;
}

/** What a secret holds. Its values are hidden until the user wants one. */
export const SecretValues = observer(function SecretValues(props: SecretValuesProps) {
  const { opened, secret } = props;
  const { payload } = opened;
  // Any other mode has one body and no list of fields, so it leaves before `shownFields` is asked.
  if (secret.bodyMode !== "fields") return <SecretBody {...props} />;
  const fields = secret.shownFields(payload);
  if (fields.length === 0) {
    return <PageDescription>{t`No field metadata available`}</PageDescription>;
  }
  return (
    <Values>
      {fields.map((field) => (
        <FieldValue key={field.key} {...props} field={field} />
      ))}
    </Values>
  );
});

const FieldValue = observer(function FieldValue(props: SecretValuesProps & { field: SecretField }) {
  const { opened, secret, field } = props;
  const { payload, visibleFields } = opened;
  const { key, source } = field;
  // Visibility is looked up for this key alone, so revealing one field leaves the others as they
  // were. The result also decides whether the box gets buttons at all.
  const shown = shownValue(field, secret, payload, visibleFields.has(key));
  // The name alone is not enough: the code view reads its key out of the payload, so a
  // `totp_secret` from another source gets no code above its box.
  const isTotp = source === "payload" && key === "totp_secret";
  return (
    <ValueBox
      opened={opened}
      fieldKey={key}
      label={humanizeFieldKey(key)}
      above={isTotp && <TotpCodeView opened={opened} fieldKey={key} />}
      text={shown.text}
      isMuted={shown.isEmpty}
      hasActions={shown.hasActions}
    />
  );
});

/**
 * Treats the whole body as one more field under `bodyKey`, so that revealing, copying and the
 * error message run through the same state as for a real field.
 */
const SecretBody = observer(function SecretBody({ opened, secret }: SecretValuesProps) {
  const isJson = secret.bodyMode === "json";
  const isVisible = opened.visibleFields.has(bodyKey);
  // While hidden, the mask stands here whatever the body holds; `bodyText` is called just for a
  // visible body. A body without text then reads "Empty" in the muted colour.
  const text = isVisible ? bodyText(secret.bodyMode, opened.payload) : MASKED_SECRET_VALUE;
  return (
    <ValueBox
      opened={opened}
      fieldKey={bodyKey}
      label={isJson ? t`JSON body` : t`Value`}
      text={text || t`Empty`}
      isMuted={!text}
      isCode={isJson && isVisible}
      hasActions
    />
  );
});

/**
 * What both kinds of value boil down to. The caller has already chosen between mask, value and
 * placeholder; `fieldKey` ties the box to the copy, reveal and error state in `opened`.
 */
interface ValueBoxProps {
  opened: OpenSecret;
  fieldKey: string;
  label: string;
  /**
   * Stands between caption and box. `false` is fine too and draws nothing, which the field view
   * relies on.
   */
  above?: ReactNode;
  text: string;
  isMuted: boolean;
  isCode?: boolean;
  /**
   * Adds the Copy and Reveal buttons, and also marks the text with `data-secret`.
   */
  hasActions: boolean;
}

/**
 * The flags are passed as `|| undefined` because React would write `data-muted="false"`, and the
 * selector `[data-muted]` matches an attribute whatever its value. With `undefined` the attribute
 * is left out.
 */
const ValueBox = observer(function ValueBox(props: ValueBoxProps) {
  const { opened, fieldKey, label, above, text, isMuted, isCode = false, hasActions } = props;
  return (
    <FieldGroup role="group" aria-label={label}>
      <FieldCaption>{label}</FieldCaption>
      {above}
      <Box>
        <Text
          data-secret={hasActions || undefined}
          data-muted={isMuted || undefined}
          data-code={isCode || undefined}
        >
          {text}
        </Text>
        {hasActions && <ValueActions opened={opened} fieldKey={fieldKey} />}
      </Box>
      {opened.fieldError === fieldKey && (
        <FieldError role="alert">
          {t`Failed to load value`}
          <div>{opened.fieldErrorReason}</div>
        </FieldError>
      )}
    </FieldGroup>
  );
});

interface ValueActionsProps {
  opened: OpenSecret;
  fieldKey: string;
}

/**
 * Hover, focus or a running state makes the row visible. During a state the buttons are covered
 * rather than unmounted, since unmounting the pressed button would drop the focus.
 */
const ValueActions = observer(function ValueActions({ opened, fieldKey }: ValueActionsProps) {
  const { copyingField, copiedField, revealingField, visibleFields } = opened;
  // The first match wins, and no match leaves `false`. With `copyingField` at "password", the box
  // of that key reads "Copying..." while the box of "username" has `false` here and keeps its
  // plain buttons. "Copied!" is a finished state, so it comes without a spinner.
  const state =
    (copyingField === fieldKey && t`Copying...`) ||
    (copiedField === fieldKey && t`Copied!`) ||
    (revealingField === fieldKey && t`Revealing...`);
  return (
    <Actions data-busy={state ? "" : undefined}>
      {state && (
        <Busy role="status">
          {copiedField !== fieldKey && <Spinner size={12} color="currentColor" />}
          {state}
        </Busy>
      )}
      <Buttons data-covered={state ? "" : undefined}>
        <PlainButton $size="sm" onClick={() => void opened.copyField(fieldKey)}>
          {t`Copy`}
        </PlainButton>
        <PlainButton $size="sm" onClick={() => void opened.toggleVisibility(fieldKey)}>
          {visibleFields.has(fieldKey) ? t`Hide` : t`Reveal`}
        </PlainButton>
      </Buttons>
    </Actions>
  );
});
