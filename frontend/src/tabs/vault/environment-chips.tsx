import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import type { OpenVault } from "#shared/runtime/control/vault/open-vault.ts";
import { Tooltip } from "../../components/tooltip/tooltip.tsx";
import { AddButton, Chip, Chips } from "./list-parts.tsx";
import { environmentActions, useActionMenu } from "./vault-actions.ts";

interface EnvironmentChipsProps {
  page: OpenVault;
  canAdd?: boolean;
}

/** The environments of the collection that is the filter. */
export const EnvironmentChips = observer(function EnvironmentChips(props: EnvironmentChipsProps) {
  const { page, canAdd = false } = props;
  const { dialogs, filter } = page;
  const { collection, environmentId, environments } = filter;
  const openMenu = useActionMenu();
  if (!collection) return null;
  const add = () => dialogs.show({ kind: "environment", collectionId: collection.id });
  return (
    <Chips role="group" aria-label={t`Environment`}>
      <Chip aria-pressed={!environmentId} onClick={() => filter.setEnvironment(null)}>
        {t`All`}
      </Chip>
      {environments.map((environment) => (
        <Tooltip key={environment.id} content={environment.slug} side="bottom">
          <Chip
            aria-pressed={environmentId === environment.id}
            onClick={() => filter.setEnvironment(environment.id)}
            onContextMenu={(event) => openMenu(event, environmentActions(page, environment))}
          >
            {environment.name}
          </Chip>
        </Tooltip>
      ))}
      {canAdd && <AddButton label={t`New environment`} onClick={add} />}
    </Chips>
  );
});
