/*
 * Asks for an email address and a role, and sends both through onAction to invite someone to the
 * space. The address and the role live in the component, while the inviting and error props tell
 * how the request is going. During a request the inputs keep their values but take no changes, and
 * closing is blocked. After a failure the same entries are still there for another try.
 */
import { t } from "@lingui/core/macro";
import { type FormEvent, useState } from "react";
import styled from "styled-components";
import type { MemberRole } from "#shared/types/member.ts";
import { Button, PrimaryButton } from "../../components/button/button.tsx";
import { TextInput } from "../../components/field/text-input.ts";
import { FieldError, FieldLabel } from "../../components/form/field-parts.tsx";
import { DialogText } from "../../components/modal/dialog-speech.tsx";
import { ModalBody, ModalHeader } from "../../components/modal/modal-header.tsx";
import { Select } from "../../components/select/select.tsx";
import type { PanelContentProps } from "../panel-content.ts";
import { DialogButtons, DialogForm } from "./dialog-buttons.ts";

/**
 * Extends the shared form here, so that the rule for labels does not reach the other dialogs that
 * use DialogForm.
 */
const Form = styled(DialogForm)`
  label {
    align-items: stretch;
  }
`;

interface InviteMemberProps extends PanelContentProps {
  inviting: boolean;
  error: string | null;
}

export function InviteMember({ inviting, error, onAction }: InviteMemberProps) {
  const [email, setEmail] = useState("");
  // The role that gives less is preselected, so admin takes a deliberate choice.
  const [role, setRole] = useState<MemberRole>("member");
  const close = () => {
    // The header's close handler is this same function, so the check also covers closing from
    // there during a request.
    if (!inviting) onAction({ type: "close" });
  };
  const submit = (event: FormEvent) => {
    event.preventDefault();
    // The form is noValidate, so the browser does not check the address. Only emptiness is tested
    // here: "   " trims to "" and sends nothing, while " a@b " goes out as "a@b".
    if (email.trim() && !inviting) onAction({ type: "invite", email: email.trim(), role });
  };
  return (
    <>
      <ModalHeader title={t`Invite member`} onClose={close} />
      <ModalBody>
        {/* The service says what is wrong with an address, in the user's language and once. */}
        <Form noValidate onSubmit={submit}>
          <DialogText>{t`Invite someone to collaborate in this space.`}</DialogText>
          <FieldLabel label={t`Email`}>
            <TextInput
              autoFocus
              type="email"
              value={email}
              placeholder={t`anna@example.com`}
              // A disabled field would lose the keyboard, also for the next try.
              readOnly={inviting}
              aria-disabled={inviting}
              onChange={({ target }) => setEmail(target.value)}
            />
          </FieldLabel>
          <FieldLabel label={t`Role`}>
            <Select
              aria-label={t`Role`}
              value={role}
              options={[
                { value: "member", label: t`Member` },
                { value: "admin", label: t`Admin` },
              ]}
              searchThreshold={10}
              disabled={inviting}
              onChange={(chosen) => setRole(chosen as MemberRole)}
            />
          </FieldLabel>
          {error && <FieldError role="alert">{error}</FieldError>}
          <DialogButtons>
            <Button disabled={inviting} onClick={close}>{t`Cancel`}</Button>
            <PrimaryButton type="submit" disabled={inviting || !email.trim()}>
              {inviting ? t`Sending…` : t`Invite`}
            </PrimaryButton>
          </DialogButtons>
        </Form>
      </ModalBody>
    </>
  );
}
