/*
 * Shows the card of the account gate with one of three faces: the account picker, the sign-in form
 * or the device picker. The gate's state in the runtime names the wanted face, which the card
 * takes over while it is visible. It stays mounted when hidden, but inert, so that it can fade
 * out. Becoming visible also prepares the engine and the sign-in flow.
 */
import { observer } from "mobx-react-lite";
import { useEffect, useRef, useState } from "react";
import styled, { keyframes } from "styled-components";
import { EmailCodeSignInForm } from "../../components/forms/email-code-sign-in-form.tsx";
import { signInFormProps } from "../../components/forms/sign-in-form-props.ts";
import { onDemand } from "../../components/on-demand.tsx";
import { raised, tint } from "../../components/tokens/colors.ts";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { runtime } from "../../runtime.ts";
import { AccountPicker } from "./account-picker.tsx";
import { applySignInAction, signInFields } from "./sign-in-flow.ts";

const DevicePicker = onDemand(async () => (await import("./device-picker.tsx")).DevicePicker);

/**
 * Shared by the start of the entrance and the inert card, so it appears from the same look that it
 * fades to.
 */
const hiddenLook = "opacity: 0; transform: translateY(6px) scale(0.97);";

const enter = keyframes`
  from { ${hiddenLook} }
`;

const Card = styled.div`
  flex: none;
  width: 400px;
  max-width: 100%;
  padding: 32px 28px 28px;
  border: 1px solid var(--border);
  background: ${raised("--tovane-modal-surface-bg")};
  box-shadow: 0 12px 40px ${tint("--scrim", 0.2)};
  transition: opacity 0.18s, transform 0.18s;
  animation: ${enter} 0.22s ease-out;
  ${smoothCorners("24px")}

  &[inert] {
    ${hiddenLook}
  }

  @media (prefers-reduced-motion: reduce) {
    transition: none;
    animation: none;
  }
`;

export const AccountGateCard = observer(function AccountGateCard() {
  const { view, showLogin, fullscreenCardVisible: isVisible } = runtime.accountGate;
  const card = useRef<HTMLDivElement>(null);

  // The gate turns back to its picker as it closes; the card fades out as it was.
  const wanted = view === "device" ? "device" : showLogin ? "login" : "picker";
  const [face, setFace] = useState(wanted);
  // Setting state during the render makes React render again before the old face reaches the
  // screen. The comparison ends this after one round.
  if (isVisible && face !== wanted) setFace(wanted);

  // Else the keyboard would stay with what the gate covers. The form takes it by itself.
  useEffect(() => {
    // The card can take the focus because of its tabIndex, and because it is no longer inert by
    // the time the effect runs.
    if (isVisible && face !== "login") card.current?.focus({ preventScroll: true });
  }, [isVisible, face]);

  // Kept apart from the focus, so that a change of face doesn't prepare again.
  useEffect(() => {
    if (!isVisible) return;
    runtime.db.prepareEngine();
    runtime.authFlow.prepare();
  }, [isVisible]);

  return (
    <Card ref={card} tabIndex={-1} inert={!isVisible}>
      {face === "picker" && <AccountPicker />}
      {face === "login" && <SignIn />}
      {face === "device" && <DevicePicker />}
    </Card>
  );
});

const SignIn = observer(function SignIn() {
  const { accountGate, authFlow } = runtime;
  // Without choices in the picker there is nothing to go back to, so the email step then gets no
  // handler.
  return (
    <EmailCodeSignInForm
      {...signInFormProps(signInFields(), applySignInAction)}
      isLoading={authFlow.isLoading || accountGate.completing}
      onEmailStepBack={accountGate.hasPickerChoices ? () => accountGate.back() : undefined}
      onCodeStepBack={() => authFlow.goBack()}
    />
  );
});
