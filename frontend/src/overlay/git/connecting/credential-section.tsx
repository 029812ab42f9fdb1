import { t } from "@lingui/core/macro";
import { CheckIcon } from "@phosphor-icons/react/Check";
import { PlusIcon } from "@phosphor-icons/react/Plus";
import type { KeyboardEvent } from "react";
import styled from "styled-components";
import { isComposingKey } from "#shared/runtime/ground/shortcuts/shortcut-keys.ts";
import { maxNameLength } from "#shared/types/typed-name.ts";
import { Button, PlainButton } from "../../../components/button/button.tsx";
import { FieldCaption, FieldError, FieldLabel } from "../../../components/form/field-parts.tsx";
import { smoothCorners } from "../../../components/tokens/corners.ts";
import { fontSizes, spacing } from "../../../components/tokens/sizes.ts";
import { TypedArea, TypedInput } from "../../typed-input.tsx";
import { ChoiceChip } from "./choice-chip.ts";
import type { ConnectRepoPanelProps } from "./connect-repo.tsx";

const Draft = styled.div`
  display: grid;
  gap: ${spacing.lg}px;
  padding: ${spacing.lg}px;
  border: 1px solid var(--border);
  ${smoothCorners("var(--radius-lg)")}
`;

const Note = styled.p`
  color: var(--text-muted);
  font-size: ${fontSizes.small}px;
`;

const Row = styled.div`
  display: flex;
  align-items: center;
  gap: ${spacing.md}px;
`;

/** The token or key in use, or the fields for a new one. */
export function CredentialSection(props: ConnectRepoPanelProps) {
  const { authMode, credentialId, onAction, savingCredential, saveCredentialError } = props;
  const isToken = authMode === "pat";
  const [form, credentials] = isToken
    ? [props.patForm, props.pats]
    : [props.sshForm, props.sshKeys];
  const [first] = credentials;

  if (credentialId && first && !form.visible) {
    const name = credentials.find(({ id }) => id === credentialId)?.name;
    return (
      <Row>
        <ChoiceChip aria-pressed>
          <CheckIcon size={12} weight="bold" color="var(--success)" />
          {name || (isToken ? t`Token` : t`SSH key`)}
        </ChoiceChip>
        <ChoiceChip onClick={() => onAction({ type: isToken ? "show-pat-form" : "show-ssh-form" })}>
          <PlusIcon size={12} />
          {t`New`}
        </ChoiceChip>
      </Row>
    );
  }

  const save = () => onAction({ type: isToken ? "save-pat" : "save-ssh" });
  const takeFirst = () => {
    onAction({ type: isToken ? "hide-pat-form" : "hide-ssh-form" });
    onAction({ type: "set-credential-id", credentialId: first?.id ?? null });
  };
  /** Enter would connect without what is being typed. */
  const saveByEnter = (event: KeyboardEvent) => {
    if (event.key !== "Enter" || !(event.target instanceof HTMLInputElement)) return;
    event.preventDefault();
    if (form.canSave && !isComposingKey(event.nativeEvent)) save();
  };
  return (
    <Draft onKeyDown={saveByEnter}>
      <FieldCaption>
        {isToken ? t`Add a personal access token` : t`Add an SSH private key`}
      </FieldCaption>
      <Note>{t`Members can use it for repositories, but only you can see it.`}</Note>
      {saveCredentialError && <FieldError role="alert">{saveCredentialError}</FieldError>}
      {isToken ? <TokenFields {...props} /> : <KeyFields {...props} />}
      <Row>
        <Button disabled={!form.canSave} onClick={save}>
          {savingCredential ? t`Saving…` : isToken ? t`Save token` : t`Save key`}
        </Button>
        {first && (
          <PlainButton onClick={takeFirst}>
            {isToken ? t`Use existing token` : t`Use existing key`}
          </PlainButton>
        )}
      </Row>
    </Draft>
  );
}

function TokenFields({ onAction, patForm, savingCredential: disabled }: ConnectRepoPanelProps) {
  return (
    <>
      <FieldLabel label={t`Name`}>
        <TypedInput
          placeholder={t`Label to find it later, e.g. GitHub PAT`}
          maxLength={maxNameLength}
          value={patForm.name}
          disabled={disabled}
          onType={(value) => onAction({ type: "set-pat-name", value })}
        />
      </FieldLabel>
      <FieldLabel label={t`Token`}>
        <TypedInput
          type="password"
          autoComplete="off"
          placeholder="ghp_…, glpat-…"
          value={patForm.token}
          disabled={disabled}
          onType={(value) => onAction({ type: "set-pat-token", value })}
        />
      </FieldLabel>
      <FieldLabel label={t`Username (optional, needed for Bitbucket)`}>
        <TypedInput
          placeholder="git"
          value={patForm.username}
          disabled={disabled}
          onType={(value) => onAction({ type: "set-pat-username", value })}
        />
      </FieldLabel>
    </>
  );
}

function KeyFields({ onAction, sshForm, savingCredential: disabled }: ConnectRepoPanelProps) {
  return (
    <>
      <FieldLabel label={t`Name`}>
        <TypedInput
          placeholder={t`Label to find it later, e.g. Work GitLab`}
          maxLength={maxNameLength}
          value={sshForm.name}
          disabled={disabled}
          onType={(value) => onAction({ type: "set-ssh-name", value })}
        />
      </FieldLabel>
      <FieldLabel label={t`Private key`}>
        <TypedArea
          spellCheck={false}
          placeholder={"-----BEGIN OPENSSH PRIVATE KEY-----\n…"}
          value={sshForm.privateKey}
          disabled={disabled}
          onType={(value) => onAction({ type: "set-ssh-private-key", value })}
        />
      </FieldLabel>
    </>
  );
}
