import { t } from "@lingui/core/macro";
import { Button, PrimaryButton } from "../../components/button/button.tsx";
import { FormError } from "../../components/form/form-error.tsx";
import { DialogText } from "../../components/modal/dialog-speech.tsx";
import { ModalBody, ModalHeader } from "../../components/modal/modal-header.tsx";
import { DialogButtons } from "../dialogs/dialog-buttons.ts";
import { SecretPlaceFields, useSecretPlace } from "./secret-place-fields.tsx";
import type { VaultMoveSecretAction, VaultMoveSecretFields } from "./vault-dialog-types.ts";
import { FormFields, PrivateContent, VaultForm } from "./vault-form.tsx";

interface VaultMoveSecretProps extends VaultMoveSecretFields {
  onAction(action: VaultMoveSecretAction): void;
}

/** Asks for another place for a secret. */
export function VaultMoveSecret(props: VaultMoveSecretProps) {
  const { secretName, currentCollectionId, currentEnvironmentId, onAction } = props;
  const { collections, environments, submitting = false, error } = props;
  const [place, setPlace] = useSecretPlace(props, {
    collectionId: currentCollectionId,
    environmentId: currentEnvironmentId,
  });
  const isSame =
    place.collectionId === currentCollectionId && place.environmentId === currentEnvironmentId;
  const close = () => onAction({ type: "close" });
  const move = () => {
    if (!isSame && !submitting) onAction({ type: "move", ...place });
  };

  return (
    <PrivateContent>
      <ModalHeader title={t`Move "${secretName}"`} onClose={close} />
      <ModalBody>
        <VaultForm submitting={submitting} onSubmit={move}>
          <DialogText>
            {t`Choose where this secret lives. Moving it changes which collection and environment cascade-deletes own it. Choose "No collection" to keep it loose at the space level.`}
          </DialogText>
          <FormFields inert={submitting}>
            <SecretPlaceFields
              {...{ collections, environments, place }}
              outside={t`No collection`}
              onChange={setPlace}
            />
          </FormFields>
          <FormError text={error} />
          <DialogButtons>
            <Button disabled={submitting} onClick={close}>
              {t`Cancel`}
            </Button>
            <PrimaryButton type="submit" disabled={isSame || submitting}>
              {submitting ? t`Moving…` : t`Move`}
            </PrimaryButton>
          </DialogButtons>
        </VaultForm>
      </ModalBody>
    </PrivateContent>
  );
}
