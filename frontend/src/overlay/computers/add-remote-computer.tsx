import { t } from "@lingui/core/macro";
import { ArrowSquareOutIcon } from "@phosphor-icons/react/ArrowSquareOut";
import { type FormEvent, useState } from "react";
import styled from "styled-components";
import { DOWNLOAD_URL, linksOwnMachineAlone } from "#shared/build-settings/public-addresses.ts";
import { maxNameLength } from "#shared/types/typed-name.ts";
import { Button, PrimaryButton } from "../../components/button/button.tsx";
import { filledFieldStyle } from "../../components/field/field-style.ts";
import { TextInput } from "../../components/field/text-input.ts";
import { FieldError, FieldLabel } from "../../components/form/field-parts.tsx";
import { SegmentedControl } from "../../components/form/segmented-control.tsx";
import { DialogText } from "../../components/modal/dialog-speech.tsx";
import { ModalBody, ModalHeader } from "../../components/modal/modal-header.tsx";
import { oneLine } from "../../components/tokens/one-line.ts";
import { controlSizeStyle, spacing } from "../../components/tokens/sizes.ts";
import { DialogButtons, DialogForm } from "../dialogs/dialog-buttons.ts";
import type { PanelContentProps } from "../panel-content.ts";

const Body = styled(ModalBody)`
  display: grid;
  justify-items: start;
  gap: ${spacing.xl}px;
`;

const Form = styled(DialogForm)`
  width: 100%;

  label {
    align-items: stretch;
  }
`;

const DownloadLink = styled.a`
  display: flex;
  align-items: center;
  justify-content: space-between;
  gap: ${spacing.md}px;
  width: 100%;
  color: var(--text-primary);
  text-decoration: none;
  ${filledFieldStyle}
  ${controlSizeStyle("md")}

  span {
    ${oneLine}
  }

  svg {
    flex: none;
    color: var(--text-muted);
  }
`;

interface AddRemoteComputerProps extends PanelContentProps {
  /** The name that was submitted is being added. */
  adding?: boolean;
  /** Why it could not be added. */
  error?: string | null;
}

/** Two ways to one more computer: the program for it, or a command that is run there. */
export function AddRemoteComputer(props: AddRemoteComputerProps) {
  const { adding = false, error, onAction } = props;
  const [mode, setMode] = useState<"download" | "remote">("download");
  const [label, setLabel] = useState("");
  const close = () => {
    if (!adding) onAction({ type: "close" });
  };
  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (label.trim() && !adding) onAction({ type: "submit", label: label.trim() });
  };

  return (
    <>
      <ModalHeader title={t`Add other computer`} onClose={close} />
      <Body>
        <SegmentedControl
          options={[
            { id: "download", label: t`Download` },
            { id: "remote", label: t`Remote install` },
          ]}
          value={mode}
          onChange={setMode}
        />
        {mode === "download" ? (
          <>
            <DialogText>{t`Download Tovane on another device and log in to connect it.`}</DialogText>
            <DownloadLink href={DOWNLOAD_URL} target="_blank" rel="noopener noreferrer">
              <span>{DOWNLOAD_URL}</span>
              <ArrowSquareOutIcon size={14} />
            </DownloadLink>
          </>
        ) : (
          <Form onSubmit={submit}>
            <DialogText>
              {linksOwnMachineAlone
                ? t`You get a command that links the machine on which the service runs. No other one can be linked.`
                : t`Run a one-liner on a remote machine to install and link it. On macOS, someone on that Mac still has to approve Accessibility and Screen recording in System Settings later.`}
            </DialogText>
            <FieldLabel label={t`Computer name`}>
              <TextInput
                autoFocus
                maxLength={maxNameLength}
                value={label}
                placeholder={t`e.g. Build server`}
                // A disabled field would lose the keyboard, also for the next try.
                readOnly={adding}
                aria-disabled={adding}
                onChange={({ target }) => setLabel(target.value)}
              />
            </FieldLabel>
            {error && <FieldError role="alert">{error}</FieldError>}
            <DialogButtons>
              <Button disabled={adding} onClick={close}>
                {t`Cancel`}
              </Button>
              <PrimaryButton type="submit" disabled={adding || !label.trim()}>
                {adding ? t`Adding…` : t`Add computer`}
              </PrimaryButton>
            </DialogButtons>
          </Form>
        )}
      </Body>
    </>
  );
}
