import { t } from "@lingui/core/macro";
import { FolderIcon } from "@phosphor-icons/react/Folder";
import { GithubLogoIcon } from "@phosphor-icons/react/GithubLogo";
import { GlobeIcon } from "@phosphor-icons/react/Globe";
import { KeyIcon } from "@phosphor-icons/react/Key";
import { TerminalIcon } from "@phosphor-icons/react/Terminal";
import type { FormEvent } from "react";
import styled from "styled-components";
import type { ConnectRepoAction, ConnectRepoProps } from "#shared/types/connect-repo.ts";
import { Button, PrimaryButton } from "../../../components/button/button.tsx";
import { TextInput } from "../../../components/field/text-input.ts";
import { FieldLabel } from "../../../components/form/field-parts.tsx";
import { AuthFormError } from "../../../components/forms/auth-form-parts.ts";
import { DialogText } from "../../../components/modal/dialog-speech.tsx";
import { ModalFields, ModalForm, ModalHeader } from "../../../components/modal/modal-header.tsx";
import { Select } from "../../../components/select/select.tsx";
import { spacing } from "../../../components/tokens/sizes.ts";
import { DialogButtons } from "../../dialogs/dialog-buttons.ts";
import { TypedInput } from "../../typed-input.tsx";
import { CheckoutComputerField } from "./checkout-computer-field.tsx";
import { ChoiceChip } from "./choice-chip.ts";
import { CredentialSection } from "./credential-section.tsx";
import { GithubSection } from "./github-section.tsx";

const Footer = styled(DialogButtons)`
  margin: 0;
  padding: ${spacing.lg}px ${spacing.xl}px ${spacing.xl}px;
`;

/** Git tells its reasons in lines. */
const Failure = styled(AuthFormError)`
  text-align: start;
  white-space: pre-line;
`;

const Modes = styled.div`
  display: flex;
  flex-wrap: wrap;
  gap: ${spacing.field}px;

  > * {
    flex: 1 0 auto;
  }
`;

const PathRow = styled.div`
  display: flex;
  align-items: center;
  gap: ${spacing.md}px;
  width: 100%;
`;

export interface ConnectRepoPanelProps extends ConnectRepoProps {
  onAction(action: ConnectRepoAction): void;
}

/** The form that adds a repository to the drive. All it holds is its opener's. */
export function ConnectRepo(props: ConnectRepoPanelProps) {
  const { authMode, canSubmit, connecting, credentialId, error, onAction } = props;
  const isLocal = authMode === "local-path";
  const close = () => {
    if (!connecting) onAction({ type: "close" });
  };
  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (canSubmit) onAction({ type: "submit" });
  };
  const choices = authMode === "pat" ? props.pats : props.sshKeys;
  return (
    <>
      <ModalHeader title={t`Connect repo`} onClose={close} />
      <ModalForm onSubmit={submit}>
        <ModalFields>
          <DialogText>
            {isLocal
              ? t`Add a folder from this computer to your space.`
              : t`Clone a Git repository into your space.`}
          </DialogText>
          {error && <Failure>{error}</Failure>}
          <Modes>
            {modes().map(({ mode, label, icon }) => (
              <ChoiceChip
                key={mode}
                aria-pressed={mode === authMode}
                onClick={() => onAction({ type: "set-auth-mode", mode })}
              >
                {icon}
                {label}
              </ChoiceChip>
            ))}
          </Modes>
          {authMode === "github" && <GithubSection {...props} />}
          {props.showUrlInput && (isLocal ? <PathField {...props} /> : <UrlField {...props} />)}
          {(authMode === "pat" || authMode === "ssh-key") && <CredentialSection {...props} />}
          {props.showCredentialDropdown && (
            <Select
              aria-label={t`Credential`}
              value={credentialId ?? ""}
              options={choices.map(({ id, name }) => ({ value: id, label: name }))}
              searchThreshold={8}
              onChange={(id) => onAction({ type: "set-credential-id", credentialId: id || null })}
            />
          )}
          {!isLocal && <CheckoutComputerField {...props} />}
        </ModalFields>
        <Footer>
          <Button disabled={connecting} onClick={close}>
            {t`Cancel`}
          </Button>
          <PrimaryButton type="submit" disabled={!canSubmit}>
            {connecting ? t`Connecting…` : t`Connect`}
          </PrimaryButton>
        </Footer>
      </ModalForm>
    </>
  );
}

function modes() {
  return [
    { mode: "github", label: "GitHub", icon: <GithubLogoIcon size={14} /> },
    { mode: "public", label: t`Public`, icon: <GlobeIcon size={14} /> },
    { mode: "pat", label: t`Token`, icon: <KeyIcon size={14} /> },
    { mode: "ssh-key", label: "SSH", icon: <TerminalIcon size={14} /> },
    { mode: "local-path", label: t`Local`, icon: <FolderIcon size={14} /> },
  ] as const;
}

function UrlField({ connecting, draftUrl, urlPlaceholder, onAction }: ConnectRepoPanelProps) {
  return (
    <FieldLabel label={t`Repo URL`}>
      <TypedInput
        autoFocus
        autoComplete="off"
        spellCheck={false}
        placeholder={urlPlaceholder}
        disabled={connecting}
        value={draftUrl}
        onType={(value) => onAction({ type: "set-draft-url", value })}
      />
    </FieldLabel>
  );
}

function PathField({ connecting, draftUrl, urlPlaceholder, onAction }: ConnectRepoPanelProps) {
  return (
    <FieldLabel label={t`Local path`}>
      <PathRow>
        <TextInput readOnly placeholder={urlPlaceholder} disabled={connecting} value={draftUrl} />
        <Button disabled={connecting} onClick={() => onAction({ type: "pick-local-path" })}>
          {t`Choose…`}
        </Button>
      </PathRow>
    </FieldLabel>
  );
}
