import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { useEffect, useEffectEvent, useState } from "react";
import styled from "styled-components";
import { SecretFieldsDraft } from "#shared/runtime/control/vault/secret-fields-draft.ts";
import type { SecretKind } from "#shared/types/secret.ts";
import { maxNameLength } from "#shared/types/typed-name.ts";
import { PrimaryButton } from "../../components/button/button.tsx";
import { FieldCaption, FieldGroup } from "../../components/form/field-parts.tsx";
import { FormError } from "../../components/form/form-error.tsx";
import { ModalBody, ModalHeader } from "../../components/modal/modal-header.tsx";
import { SecretFieldsEditor } from "../../components/secret-fields/secret-fields-editor.tsx";
import { Select } from "../../components/select/select.tsx";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import type { ModalContentProps } from "../panel-content.ts";
import { SecretPlaceFields, useSecretPlace } from "./secret-place-fields.tsx";
import type { VaultAddSecretAction, VaultAddSecretFields } from "./vault-dialog-types.ts";
import { FormFields, PrivateContent, VaultForm } from "./vault-form.tsx";

const NameInput = styled.input`
  flex: none;
  padding: ${spacing.lg}px ${spacing.xl}px;
  border: 0;
  border-bottom: 1px solid var(--border);
  outline: none;
  background: transparent;
  color: var(--text-primary);
  font-size: ${fontSizes.title}px;
  font-weight: 600;

  &::placeholder {
    color: var(--text-muted);
  }
`;

const Body = styled(ModalBody)`
  max-height: 70vh;
`;

interface VaultAddSecretProps extends VaultAddSecretFields {
  onAction(action: VaultAddSecretAction): void;
  guardDismissal: ModalContentProps["guardDismissal"];
}

/** The form for a new secret. What is typed stays in it until the service has stored that. */
export const VaultAddSecret = observer(function VaultAddSecret(props: VaultAddSecretProps) {
  const { collections, environments, templates, submitting = false, error, onAction } = props;
  const [draft] = useState(() => new SecretFieldsDraft(templates[0]?.key ?? "login"));
  const [name, setName] = useState("");
  const [place, setPlace] = useSecretPlace(props, { collectionId: null, environmentId: null });
  const [formError, setFormError] = useState<string | null>(null);

  const close = () => {
    if (submitting) return;
    onAction({ type: name.trim() || draft.hasText ? "discard-close" : "close" });
  };
  const { guardDismissal } = props;
  const onDismissal = useEffectEvent(close);
  // biome-ignore lint/correctness/useExhaustiveDependencies: it stays the same for one dialog
  useEffect(() => guardDismissal(() => onDismissal()), []);

  const submit = () => {
    if (!name.trim() || submitting) return;
    const edited = draft.read();
    if (!edited.ok) return setFormError(edited.error);
    if (edited.value.fields.length === 0) return setFormError(t`Fill in at least one field`);
    setFormError(null);
    const secret = { name: name.trim(), template: draft.kind, ...place, ...edited.value };
    onAction({ type: "create", ...secret });
  };

  return (
    <PrivateContent>
      <ModalHeader title={t`New secret`} onClose={close} />
      <NameInput
        autoFocus
        autoComplete="off"
        spellCheck={false}
        maxLength={maxNameLength}
        value={name}
        readOnly={submitting}
        aria-disabled={submitting}
        placeholder={t`Name`}
        aria-label={t`Name`}
        onChange={({ target }) => setName(target.value)}
      />
      <Body>
        <VaultForm submitting={submitting} onSubmit={submit}>
          <FormFields inert={submitting}>
            <SecretPlaceFields
              {...{ collections, environments, place }}
              outside={t`General`}
              onChange={setPlace}
            />
            <FieldGroup>
              <FieldCaption>{t`Type`}</FieldCaption>
              <Select
                aria-label={t`Type`}
                options={templates.map(({ key, label }) => ({ value: key, label }))}
                value={draft.kind}
                onChange={(kind) => draft.setKind(kind as SecretKind)}
              />
            </FieldGroup>
            <SecretFieldsEditor draft={draft} fieldSourceMode="on-add" />
          </FormFields>
          <PrimaryButton type="submit" fullWidth disabled={!name.trim() || submitting}>
            {submitting ? t`Saving…` : t`Save`}
          </PrimaryButton>
          <FormError text={formError ?? error} />
        </VaultForm>
      </Body>
    </PrivateContent>
  );
});
