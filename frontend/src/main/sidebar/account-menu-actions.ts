/*
 * Turns the id of a chosen menu entry into the call that carries it out. Each call's result is
 * handed back as it is, promise or not, so a failure is left to the caller.
 */
import { leaveFocus } from "#shared/runtime/ground/page/focus.ts";
import { AccountMenuItemId } from "#shared/runtime/session/account-gate/account-menu-entries.ts";
import { openLink } from "../../components/links/open-link.ts";
import { runtime } from "../../runtime.ts";

/** Carries out what was chosen in the account menu. */
export function runAccountMenuEntry(id: string): unknown {
  const { accountGate, actions, customize, locale, panes, settings, support } = runtime;
  switch (id) {
    case AccountMenuItemId.SETTINGS:
      return settings.open();
    case AccountMenuItemId.INTEGRATIONS:
      return customize.open();
    case AccountMenuItemId.ACTIONS:
      return actions.openAnew();
    case AccountMenuItemId.CHANGE_LANGUAGE:
      return locale.openPicker();
    case AccountMenuItemId.VAULT:
      return panes.navigation.openResource({ config: { type: "vault" } });
    case AccountMenuItemId.SUPPORT:
      // Comes before the opening, since afterwards it could take the focus from what has just
      // opened.
      leaveFocus();
      return support.openChat();
    case AccountMenuItemId.DOCUMENTATION:
      return openLink(locale.localizedDocsUrl);
    case AccountMenuItemId.SHORTCUTS:
      return runtime.shortcut.openPanel();
    case AccountMenuItemId.REPORT_ISSUE:
      leaveFocus();
      return support.openReport();
    case AccountMenuItemId.SWITCH_ACCOUNT:
      leaveFocus();
      return accountGate.show();
    case AccountMenuItemId.DOWNLOAD_APP:
      return runtime.frame.openDownloadModal();
    case AccountMenuItemId.CHECK_UPDATES:
      return updateOrCheck();
    default:
      // An id outside the fixed set is looked up in the space menu first, so one that is not found
      // there selects nothing.
      return accountGate.spaceMenu.item(id) && accountGate.spaceMenu.select(id);
  }
}

function updateOrCheck(): Promise<unknown> {
  const { settings, updates } = runtime;
  // An update that is already downloaded is applied at once, with no visit to the settings and no
  // new check. In any other phase the settings open first, so they are there while the check runs.
  if (updates.phase === "downloaded") return updates.applyUpdate();
  settings.open("updates");
  return updates.checkForUpdates();
}
