import { t } from "@lingui/core/macro";
import { useState } from "react";
import { maxNameLength } from "#shared/types/typed-name.ts";
import { slugifyAppName } from "#shared/url/app-slug.ts";
import { Button, PrimaryButton } from "../../components/button/button.tsx";
import { TextInput } from "../../components/field/text-input.ts";
import { FieldLabel } from "../../components/form/field-parts.tsx";
import { FormError } from "../../components/form/form-error.tsx";
import { DialogText } from "../../components/modal/dialog-speech.tsx";
import { ModalBody, ModalHeader } from "../../components/modal/modal-header.tsx";
import { DialogButtons } from "../dialogs/dialog-buttons.ts";
import type { VaultGroupAction, VaultGroupFields } from "./vault-dialog-types.ts";
import { FormFields, PrivateContent, VaultForm } from "./vault-form.tsx";

interface VaultGroupProps extends VaultGroupFields {
  onAction(action: VaultGroupAction): void;
}

/** Makes or renames a collection. */
export function VaultCollection(props: VaultGroupProps) {
  return (
    <VaultGroup
      {...props}
      title={props.mode === "edit" ? t`Edit collection` : t`New collection`}
      intro={t`Collections help you keep your secrets organized and group anything for a project, app or team.`}
      placeholder={t`Collection name`}
    />
  );
}

/** Makes or renames an environment. */
export function VaultEnvironment(props: VaultGroupProps) {
  return (
    <VaultGroup
      {...props}
      title={props.mode === "edit" ? t`Edit environment` : t`New environment`}
      intro={t`Environments let you keep separate values for the same secret, like development and production.`}
      placeholder={t`Environment name`}
    />
  );
}

interface GroupTexts {
  title: string;
  /** Stand in the form for a new one only. */
  intro: string;
  placeholder: string;
}

function VaultGroup(props: VaultGroupProps & GroupTexts) {
  const { mode, initial, submitting = false, error, onAction, title, intro, placeholder } = props;
  const isNew = mode === "create";
  const [name, setName] = useState(initial?.name ?? "");
  /** Follows the name until the user writes another. */
  const [ownSlug, setOwnSlug] = useState(isNew ? null : (initial?.slug ?? ""));
  const slug = ownSlug ?? slugifyAppName(name);
  const close = () => onAction({ type: "close" });
  const save = () => {
    if (!name.trim() || submitting) return;
    onAction({ type: "save", name: name.trim(), slug: slug.trim() });
  };
  const nameInput = (
    <TextInput
      autoFocus
      maxLength={maxNameLength}
      value={name}
      placeholder={isNew ? placeholder : undefined}
      aria-label={isNew ? placeholder : undefined}
      onChange={({ target }) => setName(target.value)}
    />
  );

  return (
    <PrivateContent>
      <ModalHeader title={title} onClose={close} />
      <ModalBody>
        <VaultForm submitting={submitting} onSubmit={save}>
          {isNew && <DialogText>{intro}</DialogText>}
          <FormFields inert={submitting}>
            {isNew ? nameInput : <FieldLabel label={t`Name`}>{nameInput}</FieldLabel>}
            <FieldLabel label={t`Slug`}>
              <TextInput
                $size="sm"
                value={slug}
                placeholder={t`auto-generated`}
                onChange={({ target }) => setOwnSlug(target.value)}
              />
            </FieldLabel>
          </FormFields>
          <FormError text={error} />
          <DialogButtons>
            <Button onClick={close}>{t`Cancel`}</Button>
            <PrimaryButton type="submit" disabled={!name.trim() || submitting}>
              {isNew ? t`Create` : t`Save`}
            </PrimaryButton>
          </DialogButtons>
        </VaultForm>
      </ModalBody>
    </PrivateContent>
  );
}
