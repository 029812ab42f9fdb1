/*
 * Shows the sign-in form and three account panels, and lets them be clicked through without an
 * account. Each sample holds its own fields: an action is logged, changeBy turns it into a change,
 * and the merged fields return as props.
 */
import { useState } from "react";
import styled from "styled-components";
import type { AccountGateAction, AccountGateFields } from "#shared/types/account-panels.ts";
import { PanelContentKey } from "#shared/types/overlay.ts";
import { Button } from "../../components/button/button.tsx";
import { EmailCodeSignInForm } from "../../components/forms/email-code-sign-in-form.tsx";
import { signInFormProps } from "../../components/forms/sign-in-form-props.ts";
import { OverlayModal } from "../../components/overlay/overlay-modal.tsx";
import { gallery } from "../gallery-state.ts";
import { accountFields } from "../panel-samples/account-panels.ts";
import { type GallerySection, Sample } from "../section.tsx";

const FormWidth = styled.div`
  width: 344px;
`;

/**
 * Returns only the fields that change, for the caller to merge. Sending a code moves on to the
 * code step, and checking one ends in an error whatever was typed.
 */
function changeBy(action: AccountGateAction): Partial<AccountGateFields> {
  if (action.type === "set-email") return { email: action.value };
  if (action.type === "set-code") return { code: action.value };
  if (action.type === "send-code") return { step: "code" };
  if (action.type === "verify-code") return { error: "Wrong or expired code" };
  if (action.type === "start-login") return { view: "login" };
  // Going back puts the values of accountFields over what was typed. An action not named here,
  // such as close, changes nothing.
  return action.type === "back" ? accountFields : {};
}

/** Plays an opener that knows no right code. */
function useSignIn() {
  const [fields, setFields] = useState(accountFields);
  const onAction = (action: AccountGateAction) => {
    gallery.writeLine(`account: ${JSON.stringify(action)}`);
    // Merges into the latest fields, so two actions before a render both count.
    setFields((before) => ({ ...before, ...changeBy(action) }));
  };
  return { fields, onAction };
}

/** On request only: the form takes the focus, and the page would scroll to it. */
function Form() {
  const [isShown, setShown] = useState(false);
  const { fields, onAction } = useSignIn();
  if (!isShown) return <Button onClick={() => setShown(true)}>Show the form</Button>;
  return (
    <FormWidth>
      <EmailCodeSignInForm
        {...signInFormProps(fields, onAction)}
        isLoading={false}
        onCodeStepBack={() => onAction({ type: "back" })}
      />
    </FormWidth>
  );
}

function Panel({ name }: { name: "AccountGate" | "AuthLogin" | "SignOut" }) {
  const [isOpen, setOpen] = useState(false);
  // The fields live outside the modal, so a panel that is closed and opened again still shows
  // them.
  const { fields, onAction } = useSignIn();
  return (
    <>
      <Button onClick={() => setOpen(true)}>{name}</Button>
      <OverlayModal
        open={isOpen}
        contentKey={PanelContentKey[name]}
        contentProps={{ ...fields, loading: false, allowComputerDisconnect: true }}
        maxWidth={400}
        onOpenChange={setOpen}
        onAction={(sent) => {
          // Nothing checks this cast: it holds while these contents send account actions only.
          const action = sent as AccountGateAction;
          onAction(action);
          if (action.type === "close") setOpen(false);
        }}
      />
    </>
  );
}

function Content() {
  return (
    <>
      <Sample name="EmailCodeSignInForm">
        <Form />
      </Sample>
      <Sample name="Panels">
        <Panel name="AccountGate" />
        <Panel name="AuthLogin" />
        <Panel name="SignOut" />
      </Sample>
    </>
  );
}

export const section: GallerySection = { title: "Accounts", Content };
