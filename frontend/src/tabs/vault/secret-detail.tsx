import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import type { ReactNode } from "react";
import styled from "styled-components";
import { formatDayTimeLabel } from "#shared/locale/twelve-hour-texts.ts";
import type { OpenSecret } from "#shared/runtime/control/vault/open-secret.ts";
import type { OpenVault } from "#shared/runtime/control/vault/open-vault.ts";
import type { SecretEdit } from "#shared/runtime/control/vault/secret-edit.ts";
import { secretKindLabel } from "#shared/runtime/control/vault/secret-kinds.ts";
import type { SecretRecord } from "#shared/runtime/control/vault/secret-record.ts";
import type { SecretKind } from "#shared/types/secret.ts";
import { maxNameLength } from "#shared/types/typed-name.ts";
import { Button, DangerButton, PrimaryButton } from "../../components/button/button.tsx";
import { TextArea, TextInput } from "../../components/field/text-input.ts";
import { FieldLabel } from "../../components/form/field-parts.tsx";
import { ServiceIcon } from "../../components/icon/service-icon.tsx";
import { PageDescription, SectionHeading } from "../../components/page/page-text.ts";
import { SecretFieldsEditor } from "../../components/secret-fields/secret-fields-editor.tsx";
import { oneLine } from "../../components/tokens/one-line.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import { Tooltip } from "../../components/tooltip/tooltip.tsx";
import { FormFields, VaultForm } from "../../overlay/vault/vault-form.tsx";
import { SecretValues } from "./secret-values.tsx";

const Sections = styled.div`
  display: grid;
  /* Also narrower than a long name. */
  grid-template-columns: minmax(0, 1fr);
  gap: 28px;
`;

const Header = styled.div`
  display: flex;
  align-items: center;
  gap: ${spacing.lg}px;
  min-height: 32px;
`;

const EditHeader = styled(Header)`
  flex-wrap: wrap;

  > input {
    flex: 1 1 140px;
    width: 0;
  }
`;

/** In a narrow tab they go below the name, both together. */
const EditActions = styled.div`
  display: flex;
  gap: ${spacing.lg}px;
  margin-left: auto;
`;

const Name = styled.h2`
  flex: 1;
  min-width: 0;
  color: var(--text-primary);
  font-size: 18px;
  font-weight: 600;
  ${oneLine}
`;

const Facts = styled.dl`
  display: grid;
  grid-template-columns: max-content 1fr;
  gap: ${spacing.md}px ${spacing.xl}px;
  padding-top: ${spacing.xl}px;
  border-top: 1px solid var(--border);
  font-size: ${fontSizes.small}px;

  dt {
    color: var(--text-muted);
  }

  dd {
    display: flex;
    align-items: center;
    gap: ${spacing.field}px;
    min-width: 0;
    color: var(--text-primary);
    overflow-wrap: anywhere;
  }
`;

const Dot = styled.span`
  flex: none;
  width: 8px;
  height: 8px;
  border-radius: 50%;
  forced-color-adjust: none;
`;

const Danger = styled.div`
  display: flex;
  flex-direction: column;
  align-items: flex-start;
  gap: ${spacing.md}px;
  padding-top: ${spacing.xl}px;
  border-top: 1px solid var(--border);
`;

const BodyInput = styled(TextArea)`
  &[data-code] {
    font-family: var(--font-mono);
  }
`;

const kindColors: Record<SecretKind, string> = {
  string: "--success",
  login: "--blue",
  api_key: "--purple",
  oauth: "--cyan",
  custom: "--orange",
  app_credential: "--cyan",
};

interface SecretDetailProps {
  page: OpenVault;
  opened: OpenSecret;
  secret: SecretRecord;
}

/** One secret: its values, where it lies, and its end. */
export const SecretDetail = observer(function SecretDetail(props: SecretDetailProps) {
  const { page, opened, secret } = props;
  const { edit } = opened;
  return (
    <Sections>
      {edit ? (
        <EditForm page={page} opened={opened} edit={edit} />
      ) : (
        <>
          <Header>
            <ServiceIcon type={secret.kind} service={secret.service} size={30} />
            <Name>{secret.name}</Name>
            {!secret.isConnection && (
              <Tooltip content={t`Edit secret`} shortcut="mod+e" side="bottom">
                <Button loading={opened.isLoading && t`Loading…`} onClick={() => page.editSecret()}>
                  {t`Edit`}
                </Button>
              </Tooltip>
            )}
          </Header>
          <SecretValues opened={opened} secret={secret} />
        </>
      )}
      <SecretFacts page={page} secret={secret} />
      <Danger>
        <SectionHeading>{t`Danger Zone`}</SectionHeading>
        <PageDescription>{t`Permanently delete this secret. This cannot be undone.`}</PageDescription>
        <DangerButton
          disabled={opened.isDeleting}
          onClick={() => page.dialogs.show({ kind: "delete-secret", secret })}
        >
          {opened.isDeleting ? t`Deleting…` : t`Delete`}
        </DangerButton>
      </Danger>
    </Sections>
  );
});

interface EditFormProps {
  page: OpenVault;
  opened: OpenSecret;
  edit: SecretEdit;
}

const EditForm = observer(function EditForm({ page, opened, edit }: EditFormProps) {
  const { isSaving } = opened;
  const { bodyMode, kind, service } = edit.record;
  const isJson = bodyMode === "json";
  return (
    <VaultForm submitting={isSaving} onSubmit={() => void page.save()}>
      <FormFields inert={isSaving}>
        <EditHeader>
          <ServiceIcon type={kind} service={service} size={30} />
          <TextInput
            autoFocus
            autoComplete="off"
            spellCheck={false}
            maxLength={maxNameLength}
            value={edit.name}
            placeholder={t`Name`}
            aria-label={t`Name`}
            onChange={({ target }) => edit.setName(target.value)}
          />
          <EditActions>
            <Button $size="lg" disabled={isSaving} onClick={() => opened.cancelEditing()}>
              {t`Cancel`}
            </Button>
            <Tooltip content={t`Save changes`} shortcut="mod+s" side="bottom">
              <PrimaryButton $size="lg" type="submit" disabled={isSaving}>
                {isSaving ? t`Saving…` : t`Save`}
              </PrimaryButton>
            </Tooltip>
          </EditActions>
        </EditHeader>
        {bodyMode === "fields" ? (
          <SecretFieldsEditor draft={edit.fields} fieldSourceMode="on-add" />
        ) : (
          <FieldLabel label={isJson ? t`JSON` : t`Value`}>
            <BodyInput
              data-code={isJson || undefined}
              autoComplete="off"
              spellCheck={false}
              rows={isJson ? 10 : 3}
              value={edit.body}
              placeholder={isJson ? '{ "key": "value" }' : t`Secret value...`}
              onChange={({ target }) => edit.setBody(target.value)}
            />
          </FieldLabel>
        )}
      </FormFields>
    </VaultForm>
  );
});

interface SecretFactsProps {
  page: OpenVault;
  secret: SecretRecord;
}

const SecretFacts = observer(function SecretFacts({ page, secret }: SecretFactsProps) {
  const { collections } = page.vault;
  const { kind, service, createdAt, updatedAt } = secret;
  const collection = collections.all.find(({ id }) => id === secret.collectionId);
  const environment = collections.allEnvironments.find(({ id }) => id === secret.environmentId);
  const isDatabase = service === "database";
  return (
    <Facts>
      <Fact label={t`Type`}>
        <Dot style={{ background: `var(${isDatabase ? "--success" : kindColors[kind]})` }} />
        {secretKindLabel(kind, service)}
      </Fact>
      {collection && <Fact label={t`Collection`}>{collection.name}</Fact>}
      {environment && <Fact label={t`Environment`}>{environment.name}</Fact>}
      {service && (
        <Fact label={t`Source`}>
          {isDatabase && <ServiceIcon type={kind} service={service} size={18} />}
          {isDatabase ? t`Database credential` : service}
        </Fact>
      )}
      <Fact label={t`Created`}>{formatDayTimeLabel(createdAt)}</Fact>
      {updatedAt > 0 && updatedAt !== createdAt && (
        <Fact label={t`Updated`}>{formatDayTimeLabel(updatedAt)}</Fact>
      )}
    </Facts>
  );
});

function Fact({ label, children }: { label: string; children: ReactNode }) {
  return (
    <>
      <dt>{label}</dt>
      <dd>{children}</dd>
    </>
  );
}
