/*
 * Shows the email of the current user as a button for the account menu. The settings and language
 * entries both open the settings.
 */
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import { AccountMenuItemId } from "#shared/runtime/account-gate/account-menu-entries.ts";
import { PlainButton } from "../../components/button/button.tsx";
import { oneLine } from "../../components/tokens/one-line.ts";
import { runtime } from "../../runtime.ts";
import { AccountMenu } from "../account-gate/account-menu.tsx";

const Address = styled.span`
  ${oneLine}
`;

/** The user's address, which opens the account menu. Entries that have no screen do nothing. */
export const PlainAccountMenu = observer(function PlainAccountMenu() {
  const { session, settings } = runtime;
  // Without a user there is no address to click, so the menu is left out as well.
  if (!session.user) return null;

  const onSelect = (id: string) => {
    if (id === AccountMenuItemId.SETTINGS || id === AccountMenuItemId.CHANGE_LANGUAGE) {
      settings.open();
    }
  };
  // The zero minWidth lets the button become narrower than a long address instead of pushing its
  // neighbours away.
  return (
    <AccountMenu onSelect={onSelect}>
      <PlainButton contentAlign="start" style={{ flex: 1, minWidth: 0 }}>
        <Address>{session.user.email}</Address>
      </PlainButton>
    </AccountMenu>
  );
});
