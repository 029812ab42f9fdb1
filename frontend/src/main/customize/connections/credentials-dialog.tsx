/*
 * Asks for the credentials that a connector needs before it can connect. The credentials store
 * holds all the state: which connector is asked about, the values typed, the error, and whether a
 * submit is under way or a discard question is open. The dialog draws a field for each credential
 * the connector defines, writes every change back to the store, and submits or closes through it.
 * It shows as long as the store has a connector.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import type { FormEvent } from "react";
import styled from "styled-components";
import { connectorsOf } from "#shared/runtime/apps/connections/connectors.ts";
import type { CredentialField } from "#shared/types/app-definition.ts";
import { webAddress } from "#shared/url/web-address.ts";
import { Button, PrimaryButton } from "../../../components/button/button.tsx";
import { TextInput } from "../../../components/field/text-input.ts";
import { FieldCaption, FieldGroup, FieldLabel } from "../../../components/form/field-parts.tsx";
import { FormError } from "../../../components/form/form-error.tsx";
import { DialogText } from "../../../components/modal/dialog-speech.tsx";
import { Modal } from "../../../components/modal/modal.tsx";
import { ModalBody, ModalHeader } from "../../../components/modal/modal-header.tsx";
import { ConfirmPrompt } from "../../../components/overlay/confirm-prompt.tsx";
import { Select } from "../../../components/select/select.tsx";
import { DialogButtons, DialogForm } from "../../../overlay/dialogs/dialog-buttons.ts";
import { runtime } from "../../../runtime.ts";

const Control = styled.div`
  width: 100%;
`;

const InstructionsLink = styled.a`
  width: fit-content;
  color: var(--blue);
`;

/**
 * Only the store object is taken at load. Its properties have to be read inside the observers
 * below, or they would not draw again on a change.
 */
const { credentials } = connectorsOf(runtime);

/** Asks for the credentials of a connector. It lies over whatever began to connect an account. */
export const ConnectorCredentialsDialog = observer(function ConnectorCredentialsDialog() {
  const { afterDiscard, connector, error, submitting } = credentials;
  if (!connector) return null;
  const submit = (event: FormEvent) => {
    // Otherwise the browser would send the form itself and load a new page. As the form is
    // noValidate, the browser's own checks of required fields and addresses don't hold a submit
    // back.
    event.preventDefault();
    void credentials.submit();
  };
  // The header, the Cancel button and the modal all close through the store. The dialog goes only
  // when the connector is cleared, and while afterDiscard is set the question about unsaved
  // changes is shown as well.
  const close = () => credentials.close();
  // The object in the title gives the placeholder the name "name" in the translation catalogue; a
  // bare connector.name would only be numbered.
  return (
    <Modal maxWidth={440} onClose={close}>
      <ModalHeader title={t`Connect ${{ name: connector.name }}`} onClose={close} />
      <ModalBody>
        <DialogForm noValidate onSubmit={submit}>
          <DialogText>
            {t`Enter the credentials this app will use. They are encrypted in your Vault.`}
          </DialogText>
          {connector.credentialFields.map((field, index) => (
            <Field key={field.key} field={field} isFirst={index === 0} />
          ))}
          <FormError text={error} />
          <DialogButtons>
            <Button disabled={submitting} onClick={close}>
              {t`Cancel`}
            </Button>
            <PrimaryButton type="submit" loading={submitting && t`Connecting…`}>
              {t`Connect`}
            </PrimaryButton>
          </DialogButtons>
        </DialogForm>
      </ModalBody>
      {afterDiscard && (
        <ConfirmPrompt
          danger
          title={t`Discard changes?`}
          description={t`You have unsaved changes. Are you sure you want to close?`}
          confirmLabel={t`Discard`}
          onConfirm={() => credentials.answerDiscard(true)}
          onCancel={() => credentials.answerDiscard(false)}
        />
      )}
    </Modal>
  );
});

/**
 * Other kinds fall back to "text". A secret field is a password input whatever its kind, so a
 * secret of kind "url" does not get the type "url".
 */
const inputTypes: Record<string, string> = { url: "url", email: "email" };

const Field = observer(function Field({
  field,
  isFirst,
}: {
  field: CredentialField;
  /**
   * Takes the focus when the dialog opens, but only as a text input; a select in first place is
   * not focused.
   */
  isFirst: boolean;
}) {
  const { key, label, kind, secret, options, placeholder, required } = field;
  const { submitting, values } = credentials;
  // A field not yet filled in has no entry. The empty string keeps the input controlled from the
  // start, where undefined would make React treat it as uncontrolled until the first letter.
  const value = values[key] ?? "";
  const change = (changed: string) => credentials.setValue(key, changed);
  // The link to the instructions is drawn only if webAddress returns something for the documented
  // address.
  const instructions = webAddress(field.documentationUrl);
  return (
    <FieldGroup>
      <FieldLabel label={required ? `${label} *` : label}>
        <Control>
          {kind === "select" ? (
            <Select
              aria-label={label}
              value={value}
              options={options}
              placeholder={placeholder}
              disabled={submitting}
              useBrowserOverlay={false}
              onChange={change}
            />
          ) : (
            <TextInput
              autoFocus={isFirst}
              type={secret ? "password" : (inputTypes[kind] ?? "text")}
              autoComplete="off"
              required={required}
              value={value}
              placeholder={placeholder}
              // A disabled field would lose the keyboard, also for the next try.
              readOnly={submitting}
              aria-disabled={submitting}
              onChange={({ target }) => change(target.value)}
            />
          )}
        </Control>
      </FieldLabel>
      {field.description && <FieldCaption>{field.description}</FieldCaption>}
      {instructions && (
        <FieldCaption>
          <InstructionsLink href={instructions} target="_blank" rel="noreferrer">
            {t`Setup instructions`}
          </InstructionsLink>
        </FieldCaption>
      )}
    </FieldGroup>
  );
});
