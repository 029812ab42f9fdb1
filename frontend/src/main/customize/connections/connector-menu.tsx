/*
 * Offers the options of a connected connector, both on its card and on its page. Each entry passes
 * the id to a store, which does the work.
 */
import { t } from "@lingui/core/macro";
import type { ConnectorItem } from "#shared/runtime/apps/connections/connector-item.ts";
import { connectorsOf } from "#shared/runtime/apps/connections/connectors.ts";
import { BrowserMenuItem } from "../../../components/menu/menu-elements.tsx";
import { OptionsMenu } from "../../../components/menu/options-menu.tsx";
import { runtime } from "../../../runtime.ts";

interface ConnectorMenuProps {
  item: ConnectorItem;
  /** The page of the connector is open already. */
  isOnPage?: boolean;
}

/**
 * The card leaves isOnPage out and so gets "Manage accounts"; on the page that entry would lead to
 * where the user already is, and only disconnecting remains.
 */
export function ConnectorMenu({ item: { id, name }, isOnPage = false }: ConnectorMenuProps) {
  return (
    <OptionsMenu label={t`${name} options`}>
      {!isOnPage && (
        <BrowserMenuItem onSelect={() => runtime.connections.openDetail(id)}>
          {t`Manage accounts`}
        </BrowserMenuItem>
      )}
      <BrowserMenuItem onSelect={() => connectorsOf(runtime).disconnectAll(id)}>
        {t`Disconnect all accounts`}
      </BrowserMenuItem>
    </OptionsMenu>
  );
}
