/*
 * Builds the account menu as plain data from the groups of spaces, the platform and the state of
 * the update. Nothing here acts on a choice: entries carry ids, and the opener compares them with
 * the fixed ones or looks them up as spaces. The accounts come first, each as a submenu of its
 * spaces, then the common entries, and last what the platform adds.
 */
import { t } from "@lingui/core/macro";
import type { MenuEntry, MenuItem } from "../../../types/menu.ts";
import { formatShortcutDisplay } from "../../ground/shortcuts/shortcut-display.ts";
import type { PlatformKind } from "../../platform-hooks.ts";

/** The entries of the account menu that its opener carries out. */
export const AccountMenuItemId = {
  SWITCH_ACCOUNT: "switch-account",
  INTEGRATIONS: "integrations",
  ACTIONS: "actions",
  VAULT: "vault",
  SETTINGS: "settings",
  CHANGE_LANGUAGE: "change-language",
  SUPPORT: "support",
  DOCUMENTATION: "documentation",
  SHORTCUTS: "shortcuts",
  REPORT_ISSUE: "report-issue",
  DOWNLOAD_APP: "download-app",
  CHECK_UPDATES: "check-updates",
} as const;

/**
 * `id` joins account and space, as in "anna:work", because two accounts can hold a space with the
 * same id. `spaceId` alone does not name one entry.
 */
export interface SpaceMenuItem {
  id: string;
  accountId: string;
  spaceId: string;
  label: string;
  selected: boolean;
}

export interface SpaceMenuGroup {
  accountId: string;
  label: string;
  spaces: SpaceMenuItem[];
}

export function accountSwitchMenuEntries(
  groups: readonly SpaceMenuGroup[],
  platform: PlatformKind,
  updateDownloaded: boolean,
): MenuEntry[] {
  const ids = AccountMenuItemId;
  return [
    {
      type: "submenu",
      id: "switch-account-menu",
      label: t`Switch account`,
      icon: "user-switch",
      items: [
        ...groups.map(accountEntry),
        separator("accounts-divider"),
        item(ids.SWITCH_ACCOUNT, t`Manage accounts`),
      ],
    },
    separator("workspace-divider"),
    item(ids.INTEGRATIONS, t`Integrations`, "plug", "mod+shift+x"),
    item(ids.ACTIONS, t`Actions`, "lightning", "mod+k"),
    item(ids.VAULT, t`Vault`, "lock", "mod+shift+k"),
    separator("preferences-divider"),
    item(ids.SETTINGS, t`Settings`, "gear", "mod+comma"),
    item(ids.CHANGE_LANGUAGE, t`Change language`, "translate"),
    separator("help-divider"),
    item(ids.SUPPORT, t`Support`, "lifebuoy"),
    item(ids.DOCUMENTATION, t`Documentation`, "book-open"),
    item(ids.SHORTCUTS, t`Shortcuts`, "keyboard"),
    item(ids.REPORT_ISSUE, t`Report issue`, "warning"),
    ...platformEntries(platform, updateDownloaded),
  ];
}

/**
 * An account has a tick when one of its spaces is selected. Without spaces it stays listed but
 * disabled, and holds one disabled entry such as "cleo:empty", an id that no space in the groups
 * answers to.
 */
function accountEntry({ accountId, label, spaces }: SpaceMenuGroup): MenuEntry {
  const isEmpty = spaces.length === 0;
  return {
    type: "submenu",
    id: accountId,
    label,
    checked: spaces.some(({ selected }) => selected),
    disabled: isEmpty,
    items: isEmpty
      ? [{ ...item(`${accountId}:empty`, t`No spaces yet`), disabled: true }]
      : spaces.map((space) => ({ ...item(space.id, space.label), checked: space.selected })),
  };
}

/**
 * The divider is added together with the entry it precedes, so a mobile menu does not end on a
 * bare line. Both update labels share one id; the opener has to tell from the update's state
 * whether to check or relaunch.
 */
function platformEntries(platform: PlatformKind, updateDownloaded: boolean): MenuEntry[] {
  if (platform === "mobile") return [];
  const updateLabel = updateDownloaded ? t`Relaunch to update` : t`Check for updates`;
  return [
    separator("platform-divider"),
    platform === "web"
      ? item(AccountMenuItemId.DOWNLOAD_APP, t`Download the app`, "desktop")
      : item(AccountMenuItemId.CHECK_UPDATES, updateLabel, "arrows-clockwise"),
  ];
}

/**
 * Without a shortcut the field stays undefined and nothing is formatted.
 */
function item(id: string, label: string, icon?: string, shortcut?: string): MenuItem {
  return { type: "item", id, label, icon, shortcut: shortcut && formatShortcutDisplay(shortcut) };
}

function separator(id: string): MenuEntry {
  return { type: "separator", id };
}
