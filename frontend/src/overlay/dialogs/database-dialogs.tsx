/*
 * Asks for a database name in a modal, for a new database or for an existing one. The two exported
 * dialogs only choose the wording and the action and leave the rest to one shared form, which
 * keeps the typed text as its own state. Submitting sends the trimmed name through onAction. The
 * progress comes back as the busy and error props, so the form neither closes itself nor clears
 * the text after a failure.
 */
import { t } from "@lingui/core/macro";
import { type FormEvent, useState } from "react";
import { maxNameLength } from "#shared/types/typed-name.ts";
import { Button, PrimaryButton } from "../../components/button/button.tsx";
import { TextInput } from "../../components/field/text-input.ts";
import { FieldError } from "../../components/form/field-parts.tsx";
import { DialogText } from "../../components/modal/dialog-speech.tsx";
import { ModalBody, ModalHeader } from "../../components/modal/modal-header.tsx";
import type { PanelContentProps } from "../panel-content.ts";
import { DialogButtons, DialogForm } from "./dialog-buttons.ts";

interface DatabaseDialogProps extends PanelContentProps {
  busy: boolean;
  error: string | null;
}

export function CreateDatabase(props: DatabaseDialogProps) {
  return (
    <DatabaseNameDialog
      {...props}
      action="create"
      title={t`Create database`}
      text={t`Give the database a name. Tovane creates it in this space and stores the connection URI as a space-level secret.`}
      placeholder={t`customer-data`}
      buttonText={props.busy ? t`Creating…` : t`Create`}
    />
  );
}

export function RenameDatabase(props: DatabaseDialogProps & { currentName: string }) {
  return (
    <DatabaseNameDialog
      {...props}
      action="rename"
      title={t`Rename database`}
      text={t`Pick a new name for this database.`}
      buttonText={props.busy ? t`Saving…` : t`Save`}
    />
  );
}

interface DatabaseNameDialogProps extends DatabaseDialogProps {
  action: "create" | "rename";
  currentName?: string;
  title: string;
  text: string;
  placeholder?: string;
  buttonText: string;
}

function DatabaseNameDialog(props: DatabaseNameDialogProps) {
  const { action, busy, currentName = "", error, onAction, text, title } = props;
  // The current name only seeds the field: if the prop changes later, the typed text stays, but
  // canSubmit compares with the new value.
  const [draft, setDraft] = useState(currentName);
  const name = draft.trim();
  // An unchanged name is nothing to save: with currentName "orders", a draft of " orders " trims
  // to "orders" and the button stays disabled. When creating, currentName is "", so both
  // comparisons ask for the same thing.
  const canSubmit = !busy && name !== "" && name !== currentName;
  const close = () => {
    // The header gets this handler without knowing about busy, so the check has to be here and not
    // only on the Cancel button.
    if (!busy) onAction({ type: "close" });
  };
  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (canSubmit) onAction({ type: action, name });
  };
  return (
    <>
      <ModalHeader title={title} onClose={close} />
      <ModalBody>
        <DialogForm onSubmit={submit}>
          <DialogText>{text}</DialogText>
          <TextInput
            autoFocus
            aria-label={t`Name`}
            maxLength={maxNameLength}
            value={draft}
            placeholder={props.placeholder}
            // A disabled field would lose the keyboard, also for the next try.
            readOnly={busy}
            aria-disabled={busy}
            onChange={({ target }) => setDraft(target.value)}
          />
          {error && <FieldError role="alert">{error}</FieldError>}
          <DialogButtons>
            <Button disabled={busy} onClick={close}>{t`Cancel`}</Button>
            <PrimaryButton type="submit" disabled={!canSubmit}>
              {props.buttonText}
            </PrimaryButton>
          </DialogButtons>
        </DialogForm>
      </ModalBody>
    </>
  );
}
