/*
 * Lists what can be entered from the gate, one group for each known account and one for the linked
 * computer. Clicks on rows go straight to `accountGate`, which completes the sign-in, starts a
 * login or enters computer mode. Whatever ends something goes through a menu first, which only
 * sets a local flag; the flag mounts a prompt, and the prompt's confirmation does the work. Those
 * flags are the only state held here, the rest is read from the runtime.
 */
import { t } from "@lingui/core/macro";
import { DotsThreeIcon } from "@phosphor-icons/react/DotsThree";
import { MonitorIcon } from "@phosphor-icons/react/Monitor";
import { observer } from "mobx-react-lite";
import { type ReactNode, useState } from "react";
import type { AccountSummary } from "#shared/types/accounts.ts";
import {
  AccountGroup,
  AccountGroupLabel,
  AccountList,
  EnterRow,
  PlusRow,
  RowTile,
  SpaceRow,
} from "../../components/account-list/account-list.tsx";
import { IconButton } from "../../components/button/icon-button.tsx";
import {
  BrowserDropdownMenu,
  BrowserDropdownMenuContent,
  BrowserDropdownMenuTrigger,
} from "../../components/menu/browser-dropdown-menu.tsx";
import { BrowserMenuItem } from "../../components/menu/menu-elements.tsx";
import { ConfirmPrompt } from "../../components/overlay/confirm-prompt.tsx";
import { Tooltip } from "../../components/tooltip/tooltip.tsx";
import { runtime } from "../../runtime.ts";
import { SignOutConfirm } from "./sign-out-confirm.tsx";

/** All that a window can belong to: the spaces of each account, and this device as a computer. */
export const AccountPicker = observer(function AccountPicker() {
  // The computer's group also comes when the computer is signed out, so that its disconnected
  // state can be seen.
  const { accountGate, accounts, computer } = runtime;
  return (
    <AccountList
      hasSpaces={accounts.accounts.some((account) => spacesOf(account).length > 0)}
      error={accountGate.handoffError}
      onAddAccount={() => accountGate.startLogin()}
    >
      {accounts.accounts.map((account) => (
        <Account key={account.id} account={account} />
      ))}
      {(computer.hasMachineToken || computer.hasSignedOutLinkedComputer) && <LinkedComputer />}
    </AccountList>
  );
});

/** The spaces that can be entered without a new sign-in. */
function spacesOf(account: AccountSummary) {
  // An account that is logged out yields an empty list, whatever the gate knows of its spaces. The
  // callers rely on this: such an account doesn't count for `hasSpaces`, and its group falls back
  // to the sign-in row.
  return account.isLoggedIn ? runtime.accountGate.spacesForAccount(account) : [];
}

/**
 * One group, whose menu depends on `isLoggedIn`: a logged-in account can create a space or log
 * out, and only a logged-out one can be removed from the device.
 */
const Account = observer(function Account({ account }: { account: AccountSummary }) {
  const { accountGate, space } = runtime;
  const { id, email, isLoggedIn } = account;
  const [asksToLogOut, setAsksToLogOut] = useState(false);
  const [asksToRemove, setAsksToRemove] = useState(false);
  const spaces = spacesOf(account);

  const header = (
    <>
      <AccountGroupLabel>{email}</AccountGroupLabel>
      <GroupMenu name={email}>
        {isLoggedIn ? (
          <>
            <BrowserMenuItem onSelect={() => void accountGate.startCreateSpace(id)}>
              {t`Create new space`}
            </BrowserMenuItem>
            <BrowserMenuItem onSelect={() => setAsksToLogOut(true)}>{t`Log out`}</BrowserMenuItem>
          </>
        ) : (
          <BrowserMenuItem onSelect={() => setAsksToRemove(true)}>{t`Remove`}</BrowserMenuItem>
        )}
      </GroupMenu>
    </>
  );

  // With two spaces there are two rows and no plus row. With none there is just the plus row,
  // labelled by whether the account is logged in; either way it starts a login for this very
  // account, by its `id`.
  return (
    <AccountGroup name={email} header={header}>
      {spaces.map((each) => (
        <SpaceRow
          key={each.id}
          space={each}
          logoUrl={space.logoUrlForSpace(each.id)}
          onClick={() => void accountGate.complete(id, each.id)}
        />
      ))}
      {spaces.length === 0 && (
        <PlusRow
          label={isLoggedIn ? t`No spaces yet` : t`Sign in`}
          onClick={() => accountGate.startLogin(id)}
        />
      )}
      {asksToLogOut && (
        <SignOutConfirm userId={id} surface="glass" onClose={() => setAsksToLogOut(false)} />
      )}
      {asksToRemove && (
        <ConfirmPrompt
          danger
          title={t`Remove ${email}?`}
          description={t`All that this device keeps of the account is deleted, also what was written and not sent yet.`}
          confirmLabel={t`Remove`}
          onConfirm={() => {
            // The prompt is closed first, because this component is drawn for each account and can
            // go away together with the one it removes.
            setAsksToRemove(false);
            accountGate.removeAccount(id);
          }}
          onCancel={() => setAsksToRemove(false)}
        />
      )}
    </AccountGroup>
  );
});

/**
 * Mounted when there is a machine token or a computer that was signed out. If both hold, the
 * signed-out state decides the text and the row.
 */
const LinkedComputer = observer(function LinkedComputer() {
  const { accountGate, computer } = runtime;
  const [asksToDisconnect, setAsksToDisconnect] = useState(false);
  // `||` and not `??`, since a label of blanks is trimmed to an empty string, which must also give
  // way to the general name.
  const name = computer.currentDeviceComputer?.label?.trim() || t`This computer`;
  const isDisconnected = computer.hasSignedOutLinkedComputer;
  // Made once, as both forms of the row below show the same tile.
  const tile = (
    <RowTile>
      <MonitorIcon size={14} />
    </RowTile>
  );
  const header = (
    <>
      <Tooltip
        content={
          isDisconnected
            ? t`AI can't use this computer until you add it under "Computers" in the settings`
            : t`Linked computer — AI can use this machine remotely`
        }
      >
        <AccountGroupLabel>{name}</AccountGroupLabel>
      </Tooltip>
      {computer.canDisconnect && (
        <GroupMenu name={name}>
          <BrowserMenuItem onSelect={() => setAsksToDisconnect(true)}>
            {t`Disconnect`}
          </BrowserMenuItem>
        </GroupMenu>
      )}
    </>
  );

  // The row of a disconnected computer gets no `onClick`, so it only tells the state; computer
  // mode is entered from the other one alone.
  return (
    <AccountGroup name={name} header={header}>
      {isDisconnected ? (
        <EnterRow tile={tile} label={t`Computer disconnected`} />
      ) : (
        <EnterRow
          tile={tile}
          label={t`Enter computer mode`}
          onClick={() => void accountGate.enterComputerMode()}
        />
      )}
      {asksToDisconnect && (
        <ConfirmPrompt
          danger
          title={t`Disconnect ${name}?`}
          description={t`AI can no longer use this computer, in any space. To go on, it has to be added to each space again.`}
          confirmLabel={t`Disconnect`}
          onConfirm={() => {
            // Closes the prompt without waiting for the disconnection; the group then follows what
            // `computer` reports.
            setAsksToDisconnect(false);
            accountGate.disconnectComputer();
          }}
          onCancel={() => setAsksToDisconnect(false)}
        />
      )}
    </AccountGroup>
  );
});

/**
 * The trigger shows only dots, so `name` goes into its label; without it a screen reader would
 * read the same words for every group.
 */
function GroupMenu({ name, children }: { name: string; children: ReactNode }) {
  return (
    <BrowserDropdownMenu align="end" width={160}>
      <BrowserDropdownMenuTrigger>
        <IconButton $variant="plain" $size="sm" aria-label={t`Options for ${name}`}>
          <DotsThreeIcon size={16} weight="bold" />
        </IconButton>
      </BrowserDropdownMenuTrigger>
      <BrowserDropdownMenuContent>{children}</BrowserDropdownMenuContent>
    </BrowserDropdownMenu>
  );
}
