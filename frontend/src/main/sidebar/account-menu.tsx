import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { type ReactElement, useState } from "react";
import { AccountMenuItemId } from "#shared/runtime/account-gate/account-menu-entries.ts";
import {
  BrowserDropdownMenu,
  BrowserDropdownMenuContent,
  BrowserDropdownMenuTrigger,
} from "../../components/menu/browser-dropdown-menu.tsx";
import {
  BrowserMenuItem,
  BrowserMenuSeparator,
  menuElementsFromEntries,
} from "../../components/menu/menu-elements.tsx";
import { runtime } from "../../runtime.ts";
import { SignOutConfirm } from "./sign-out-confirm.tsx";

interface AccountMenuProps {
  /** The button that opens the menu. */
  children: ReactElement;
  /** Gets the `AccountMenuItemId` of a chosen entry that is not about accounts. */
  onSelect?(id: string): void;
}

/** Changes to another space or account, opens the gate, or logs out. */
export const AccountMenu = observer(function AccountMenu({ children, onSelect }: AccountMenuProps) {
  const { accountGate } = runtime;
  const { spaceMenu } = accountGate;
  const [asksToLogOut, setAsksToLogOut] = useState(false);

  const choose = (id: string) => {
    if (spaceMenu.item(id)) void spaceMenu.select(id);
    else if (id === AccountMenuItemId.SWITCH_ACCOUNT) accountGate.show();
    else onSelect?.(id);
  };

  const prepareChange = (isOpen: boolean) => {
    if (isOpen && spaceMenu.groups.length > 1) runtime.db.prepareEngine();
  };

  return (
    <BrowserDropdownMenu onOpenChange={prepareChange}>
      <BrowserDropdownMenuTrigger>{children}</BrowserDropdownMenuTrigger>
      <BrowserDropdownMenuContent>
        {menuElementsFromEntries(spaceMenu.menuItems, choose)}
        <BrowserMenuSeparator />
        <BrowserMenuItem icon="sign-out" onSelect={() => setAsksToLogOut(true)}>
          {t`Log out`}
        </BrowserMenuItem>
      </BrowserDropdownMenuContent>
      {asksToLogOut && (
        <SignOutConfirm allowComputerDisconnect onClose={() => setAsksToLogOut(false)} />
      )}
    </BrowserDropdownMenu>
  );
});
