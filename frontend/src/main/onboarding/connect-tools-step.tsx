import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import type { ConnectorItem } from "#shared/runtime/apps/connections/connector-item.ts";
import { FirstSteps } from "#shared/runtime/workspace/onboarding/first-steps.ts";
import { PlainButton, PrimaryButton } from "../../components/button/button.tsx";
import { CatalogListRow } from "../../components/catalog/catalog-list-row.tsx";
import { InstallButton } from "../../components/catalog/install-button.tsx";
import { FieldCaption } from "../../components/form/field-parts.tsx";
import { SearchField } from "../../components/form/search-field.tsx";
import { spacing } from "../../components/tokens/sizes.ts";
import { runtime } from "../../runtime.ts";
import { ConnectorActionButton } from "../customize/connections/connector-action-button.tsx";
import { ConnectorIcon } from "../customize/connections/connector-icon.tsx";
import { ConnectorCredentialsDialog } from "../customize/connections/credentials-dialog.tsx";
import { OnboardingLayer, StepError } from "./onboarding-layer.tsx";

/** In a low window the rows scroll, so that the buttons below them stay in view. */
const Tools = styled.div`
  max-height: max(160px, 100dvh - 380px);
  overflow-y: auto;
`;

const NoMatch = styled(FieldCaption)`
  padding-block: ${spacing.lg}px;
  text-align: center;
  overflow-wrap: anywhere;
`;

const steps = new FirstSteps(runtime);

export const ConnectToolsStep = observer(function ConnectToolsStep() {
  const { connections, onboarding } = runtime;
  const { searchQuery } = connections;
  return (
    <OnboardingLayer title={t`Connect your tools`} subtitle={t`Tell me what you work with.`}>
      <SearchField
        value={searchQuery}
        placeholder={t`Search tools`}
        onChange={(query) => connections.setSearchQuery(query)}
      />
      <Tools>
        {steps.connectItems.map((item) => (
          <ToolRow key={item.id} item={item} />
        ))}
        {steps.connectSearchEmpty && <NoMatch>{t`No tools match "${searchQuery}".`}</NoMatch>}
      </Tools>
      {onboarding.error && <StepError>{onboarding.error}</StepError>}
      <PrimaryButton
        fullWidth
        $size="xl"
        disabled={!steps.canContinueConnect}
        onClick={() => void steps.finishConnect(false)}
      >
        {t`Continue`}
      </PrimaryButton>
      <PlainButton fullWidth $size="xl" onClick={() => void steps.finishConnect(true)}>
        {t`Skip for now`}
      </PlainButton>
      <ConnectorCredentialsDialog />
    </OnboardingLayer>
  );
});

const ToolRow = observer(function ToolRow({ item }: { item: ConnectorItem }) {
  const { name, description, installed } = item;
  return (
    <CatalogListRow
      bordered
      label={t`Connect ${name}`}
      title={name}
      subtitle={description}
      leading={<ConnectorIcon item={item} />}
      trailing={
        installed ? (
          <InstallButton installed aria-label={t`Installed`} />
        ) : (
          <ConnectorActionButton item={item} />
        )
      }
      onClick={() => steps.pressTool(item)}
    />
  );
});
