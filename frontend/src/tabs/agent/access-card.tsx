import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import type { AgentAccessKind, AgentPage } from "#shared/runtime/conversation/agents/agent-page.ts";
import { modelOptions } from "#shared/runtime/conversation/models/model-options.ts";
import { type PanelAction, PanelContentKey } from "#shared/types/overlay.ts";
import { hasProviderLogo, providerLogoDataUrl } from "../../components/catalog/provider-logos.ts";
import { AccessIcon } from "../../components/icon/access-icon.tsx";
import { ModelMenu } from "../../components/model-picker/model-menu.tsx";
import { buildModelMenuRows } from "../../components/model-picker/model-rows.ts";
import { OverlayModal } from "../../components/overlay/overlay-modal.tsx";
import { InfoRow } from "../../components/page/info.tsx";
import { spacing } from "../../components/tokens/sizes.ts";
import { runtime } from "../../runtime.ts";
import { RowCard } from "./row-card.ts";

const iconSize = 18;

const Line = styled.span`
  display: flex;
  flex-wrap: wrap;
  gap: ${spacing.xs}px ${spacing.md}px;
`;

const Item = styled.span`
  display: inline-flex;
  align-items: center;
  gap: ${spacing.field}px;

  > :first-child {
    flex: none;
  }
`;

interface PageProps {
  page: AgentPage;
}

/** The model of an agent, and what it may use. Each change is saved at once. */
export function AccessCard({ page }: PageProps) {
  const rows: [AgentAccessKind, string][] = [
    ["apps", t`Apps`],
    ["skills", t`Skills`],
    ["computers", t`Computers`],
    ["browsers", t`Browsers`],
  ];
  return (
    <>
      <RowCard>
        <ModelRow page={page} />
        {rows.map(([kind, label]) => (
          <AccessRow key={kind} page={page} kind={kind} label={label} />
        ))}
      </RowCard>
      <AccessDialog page={page} />
    </>
  );
}

const ModelRow = observer(function ModelRow({ page }: PageProps) {
  const { modelPreferences } = runtime;
  const modelId = page.values?.modelId ?? "";
  const provider = modelPreferences.modelForId(modelId)?.provider;
  // Effort and cost are the user's choice, not the agent's.
  const rows = buildModelMenuRows(modelOptions(runtime).all, modelPreferences).map((row) => {
    return { ...row, effortOptions: null, costTierOptions: null };
  });
  return (
    <ModelMenu
      fullWidthTrigger
      rows={rows}
      selectedModelId={modelId}
      searchPlaceholder={t`Select model to use...`}
      onOpenChange={(open) => open && void modelPreferences.refreshModelCatalog()}
      onSelect={(chosenId) => void page.setModel(chosenId)}
      trigger={() => (
        <InfoRow label={t`Model`}>
          <Item>
            {provider && hasProviderLogo(provider) && (
              <img alt="" src={providerLogoDataUrl(provider)} width={iconSize} height={iconSize} />
            )}
            <span>{page.modelLabel ?? t`Space default`}</span>
          </Item>
        </InfoRow>
      )}
    />
  );
});

interface AccessRowProps extends PageProps {
  kind: AgentAccessKind;
  label: string;
}

const AccessRow = observer(function AccessRow({ page, kind, label }: AccessRowProps) {
  const options = page.enabledAccess(kind);
  return (
    <InfoRow label={label} onClick={() => page.setAccessDialog(kind)}>
      {options.length === 0 ? (
        t`None yet`
      ) : (
        <Line>
          {options.map((option, index) => (
            <Item key={option.id}>
              <AccessIcon kind={kind} option={option} size={iconSize} />
              <span>
                {option.label}
                {index < options.length - 1 && ","}
              </span>
            </Item>
          ))}
        </Line>
      )}
    </InfoRow>
  );
});

const AccessDialog = observer(function AccessDialog({ page }: PageProps) {
  const { accessDialog: kind, agent } = page;
  if (!kind || !agent) return null;
  const onAction = ({ type, id }: PanelAction) => {
    if (type === "close") page.setAccessDialog(null);
    else if (type === "connect-app") page.connectApp();
    else void page.setAccess(kind, String(id), type === "add");
  };
  return (
    <OverlayModal
      open
      contentKey={PanelContentKey.AgentAccess}
      contentProps={{
        kind,
        agentName: agent.name,
        ...page.accessChoices(kind),
      }}
      maxWidth={600}
      onAction={onAction}
      onOpenChange={() => page.setAccessDialog(null)}
    />
  );
});
