/*
 * Offers a connector's options in a dropdown that opens from a button with three dots. The entries
 * pass the connector's id on: one opens its detail page through the connections store, the other
 * has the connectors store disconnect all of its accounts.
 */
import { t } from "@lingui/core/macro";
import { DotsThreeIcon } from "@phosphor-icons/react/DotsThree";
import type { ConnectorItem } from "#shared/runtime/connections/connector-item.ts";
import { connectorsOf } from "#shared/runtime/connections/connectors.ts";
import { IconButton } from "../../../components/button/icon-button.tsx";
import {
  BrowserDropdownMenu,
  BrowserDropdownMenuContent,
  BrowserDropdownMenuTrigger,
} from "../../../components/menu/browser-dropdown-menu.tsx";
import { BrowserMenuItem } from "../../../components/menu/menu-elements.tsx";
import { runtime } from "../../../runtime.ts";

interface ConnectorMenuProps {
  item: ConnectorItem;
  /** The page of the connector is open already. */
  isOnPage?: boolean;
}

/**
 * With isOnPage set, only the disconnect entry remains, as the other would open the page already
 * shown. The trigger has just an icon, so its aria-label carries the connector's name and tells
 * one menu from the next.
 */
export function ConnectorMenu({ item: { id, name }, isOnPage = false }: ConnectorMenuProps) {
  return (
    <BrowserDropdownMenu align="end">
      <BrowserDropdownMenuTrigger>
        <IconButton aria-label={t`${name} options`}>
          <DotsThreeIcon size={18} weight="bold" />
        </IconButton>
      </BrowserDropdownMenuTrigger>
      <BrowserDropdownMenuContent>
        {!isOnPage && (
          <BrowserMenuItem onSelect={() => runtime.connections.openDetail(id)}>
            {t`Manage accounts`}
          </BrowserMenuItem>
        )}
        <BrowserMenuItem onSelect={() => connectorsOf(runtime).disconnectAll(id)}>
          {t`Disconnect all accounts`}
        </BrowserMenuItem>
      </BrowserDropdownMenuContent>
    </BrowserDropdownMenu>
  );
}
