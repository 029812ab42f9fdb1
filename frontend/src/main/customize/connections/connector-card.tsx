/*
 * Shows one connector as a catalogue card. A click on the card opens the connector's detail page,
 * while its action slot holds either the options menu or the primary action button.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import type { ConnectorItem } from "#shared/runtime/apps/connections/connector-item.ts";
import { CatalogGridItem } from "../../../components/catalog/catalog-layout.tsx";
import { runtime } from "../../../runtime.ts";
import { ConnectorActionButton } from "./connector-action-button.tsx";
import { ConnectorIcon } from "./connector-icon.tsx";
import { ConnectorMenu } from "./connector-menu.tsx";

export const ConnectorCard = observer(function ConnectorCard({ item }: { item: ConnectorItem }) {
  const { action, description, id, installed, name } = item;
  // An installed connector that is connecting a further account gets the button instead of the
  // menu, since the button can cancel the attempt and the menu has no entry for that.
  const hasMenu = installed && action !== "connecting" && action !== "coming_soon";
  return (
    <CatalogGridItem
      icon={<ConnectorIcon item={item} />}
      name={name}
      description={description}
      action={hasMenu ? <ConnectorMenu item={item} /> : <ConnectorActionButton item={item} />}
      label={t`Open ${name}`}
      onClick={() => runtime.connections.openDetail(id)}
    />
  );
});
