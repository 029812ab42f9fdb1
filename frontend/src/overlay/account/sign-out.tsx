/*
 * Asks for confirmation before a sign-out and reports the answer through onAction as either
 * "close" or "sign-out". The component holds just the state of the checkbox; carrying out the
 * answer is left to whoever passes onAction.
 */
import { t } from "@lingui/core/macro";
import { useState } from "react";
import styled from "styled-components";
import type { SignOutAction } from "#shared/types/account-panels.ts";
import { Button, DangerButton } from "../../components/button/button.tsx";
import { ModalBody, ModalHeader } from "../../components/modal/modal-header.tsx";
import { spacing } from "../../components/tokens/sizes.ts";
import { DialogButtons, DialogText } from "../dialogs/dialog-buttons.ts";

const Option = styled.label`
  display: flex;
  align-items: center;
  gap: ${spacing.md}px;
  margin-top: ${spacing.lg}px;
  accent-color: var(--accent);
  user-select: none;

  input:focus-visible {
    box-shadow: 0 0 0 2px var(--border-visible);
  }
`;

interface SignOutProps {
  allowComputerDisconnect?: boolean;
  onAction(action: SignOutAction): void;
}

export function SignOut({ allowComputerDisconnect = false, onAction }: SignOutProps) {
  const [isChecked, setChecked] = useState(false);
  // The tick counts only while the option is offered. If allowComputerDisconnect turns false after
  // the box was ticked, isChecked stays true, yet false is sent, so a choice that is no longer
  // visible has no effect.
  const disconnectComputer = allowComputerDisconnect && isChecked;
  // Shared by the header and Cancel, so both ways out send the same action.
  const close = () => onAction({ type: "close" });

  return (
    <>
      <ModalHeader title={t`Log out`} onClose={close} />
      <ModalBody>
        <DialogText>{t`Are you sure you want to sign out?`}</DialogText>
        {allowComputerDisconnect && (
          <Option>
            <input type="checkbox" checked={isChecked} onChange={() => setChecked(!isChecked)} />
            {t`Also disconnect this computer`}
          </Option>
        )}
        <DialogButtons>
          <Button onClick={close}>{t`Cancel`}</Button>
          <DangerButton onClick={() => onAction({ type: "sign-out", disconnectComputer })}>
            {t`Log out`}
          </DangerButton>
        </DialogButtons>
      </ModalBody>
    </>
  );
}
