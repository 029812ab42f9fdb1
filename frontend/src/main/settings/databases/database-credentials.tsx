/*
 * Shows the connection values of one database below two buttons, one that asks for them and one
 * that replaces them. The entries, the loading flag and the error are kept in a shared store under
 * the database id. A click starts a call to that store, and the observer draws again from what the
 * store then holds, so no component here has state of its own. Replacing the credentials is left
 * to the parent through a callback.
 */
import { t } from "@lingui/core/macro";
import { KeyIcon } from "@phosphor-icons/react/Key";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import {
  type DatabaseCredentialEntry,
  databaseCredentialsOf,
} from "#shared/runtime/apps/databases/database-credentials-store.ts";
import { vaultOf } from "#shared/runtime/control/vault/vault-store.ts";
import { OutlineButton } from "../../../components/button/button.tsx";
import { CopyableValue } from "../../../components/form/copyable-value.tsx";
import { FieldError } from "../../../components/form/field-parts.tsx";
import { oneLine } from "../../../components/tokens/one-line.ts";
import { cardPadding, fontSizes, spacing } from "../../../components/tokens/sizes.ts";
import { Tooltip } from "../../../components/tooltip/tooltip.tsx";
import { runtime } from "../../../runtime.ts";

const Frame = styled.div`
  display: grid;
  grid-template-columns: minmax(0, 1fr);
  gap: ${spacing.lg}px;
  padding: ${cardPadding};
`;

const Buttons = styled.div`
  display: flex;
  flex-wrap: wrap;
  gap: ${spacing.md}px;
`;

const Label = styled.div`
  display: flex;
  justify-content: space-between;
  gap: ${spacing.lg}px;
  margin-bottom: ${spacing.sm}px;
  color: var(--text-secondary);
  font-size: ${fontSizes.small}px;
  white-space: nowrap;
`;

/**
 * The zero minimum width lets the tag shrink inside the label line, and the icon keeps its size,
 * so a long secret name gives way first.
 */
const SecretTag = styled.span`
  display: flex;
  align-items: center;
  gap: ${spacing.sm}px;
  min-width: 0;
  color: var(--text-muted);

  svg {
    flex: none;
  }

  span {
    ${oneLine}
  }
`;

interface DatabaseCredentialsProps {
  databaseId: string;
  /**
   * Called straight from the click, with no question asked here; a parent that wants a
   * confirmation has to put it in this callback.
   */
  onRegenerate(): void;
}

/** The addresses of a database, once the user asks for them. Analytics records none of it. */
export const DatabaseCredentials = observer(function DatabaseCredentials({
  databaseId,
  onRegenerate,
}: DatabaseCredentialsProps) {
  const credentials = databaseCredentialsOf(runtime);
  const { entries, error, isLoading } = credentials.of(databaseId);
  return (
    <Frame data-private="">
      <Buttons>
        <OutlineButton
          disabled={isLoading}
          onClick={() => void credentials.getCredentials(databaseId)}
        >
          {isLoading ? t`Loading…` : t`Get credentials`}
        </OutlineButton>
        <OutlineButton disabled={isLoading} onClick={onRegenerate}>
          {t`Regenerate credentials`}
        </OutlineButton>
      </Buttons>
      {error && <FieldError role="alert">{error}</FieldError>}
      {entries.map((entry) => (
        <CredentialEntry key={entry.label} entry={entry} />
      ))}
    </Frame>
  );
});

/**
 * The list above uses the label as the key, so two entries of one database must not share a label.
 */
const CredentialEntry = observer(function CredentialEntry({
  entry,
}: {
  entry: DatabaseCredentialEntry;
}) {
  const { label, secretId, value } = entry;
  // Falsy both when the entry names no secret and when the vault has none under that id. The tag
  // is then left out, while the label and the value still show.
  const secret = secretId && vaultOf(runtime).secretsById.get(secretId);
  return (
    <div>
      <Label>
        {label}
        {secret && (
          <Tooltip content={t`Vault secret: ${{ name: secret.name }}`}>
            <SecretTag>
              <KeyIcon size={12} />
              <span>{secret.name}</span>
            </SecretTag>
          </Tooltip>
        )}
      </Label>
      <CopyableValue text={value} copy={value} monospace size="sm" />
    </div>
  );
});
