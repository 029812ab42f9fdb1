import { t } from "@lingui/core/macro";
import { type FormEvent, useEffect, useEffectEvent, useRef, useState } from "react";
import styled from "styled-components";
import { untilWritingRests } from "#shared/runtime/ground/page/writing-pause.ts";
import { Button, PrimaryButton } from "../../components/button/button.tsx";
import { TextInput } from "../../components/field/text-input.ts";
import { FieldError } from "../../components/form/field-parts.tsx";
import { DialogText } from "../../components/modal/dialog-speech.tsx";
import { ModalBody, ModalHeader } from "../../components/modal/modal-header.tsx";
import { WithBold } from "../../components/text/with-bold.tsx";
import { DialogButtons, DialogForm } from "../dialogs/dialog-buttons.ts";
import type { PanelContentProps } from "../panel-content.ts";

const Form = styled(DialogForm)`
  b {
    color: var(--text-primary);
    font-weight: 500;
  }
`;

interface AutoLoginProps extends PanelContentProps {
  /** Whose password it is, on the system of the computer. */
  username: string;
  /** The computer tries the password that was submitted. */
  busy: boolean;
  /** It is the right one, and the dialog closes. */
  isSaved?: boolean;
  error: string | null;
}

/** Asks for the password with which a computer starts without anybody at it. */
export function AutoLogin({ username, busy, isSaved, error, onAction }: AutoLoginProps) {
  const [password, setPassword] = useState("");
  const field = useRef<HTMLInputElement>(null);
  const canSubmit = password.trim() !== "" && !busy;
  const close = () => onAction({ type: "close" });
  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (canSubmit) onAction({ type: "submit", password });
  };

  // The field has lost the keyboard while it was disabled.
  useEffect(() => {
    if (busy || !error) return;
    field.current?.focus();
    field.current?.select();
  }, [busy, error]);

  // Who is typing it once more would go on elsewhere, where it can be read.
  const closeSoon = useEffectEvent(() => void untilWritingRests().then(close));
  useEffect(() => {
    if (isSaved) closeSoon();
  }, [isSaved]);

  return (
    <>
      <ModalHeader title={t`Unattended access`} onClose={close} />
      <ModalBody>
        <Form onSubmit={submit}>
          <DialogText>
            <WithBold
              text={t`Enter the system password for <b>${username}</b> so this computer can start up on its own after a restart.`}
            />
          </DialogText>
          <TextInput
            ref={field}
            autoFocus
            type="password"
            autoComplete="off"
            value={password}
            placeholder={t`System password`}
            aria-label={t`System password`}
            // A disabled field would lose the keyboard, also for the next try.
            readOnly={busy}
            aria-disabled={busy}
            onChange={({ target }) => setPassword(target.value)}
          />
          {error && <FieldError role="alert">{error}</FieldError>}
          <DialogButtons>
            <Button disabled={busy} onClick={close}>
              {t`Cancel`}
            </Button>
            <PrimaryButton type="submit" disabled={!canSubmit}>
              {busy ? t`Saving…` : t`Enable`}
            </PrimaryButton>
          </DialogButtons>
        </Form>
      </ModalBody>
    </>
  );
}
