/*
 * Builds the menu entries for a browser profile, its proxy, its verification, its sessions and its
 * tabs. The methods turn the given row, in part with what its provider permits, into plain
 * actions, and nothing runs until an onSelect is called. Work on the computer's browsers goes
 * through tell, which waits for it and reports the outcome, while opening a page goes straight to
 * the navigation. The only state kept here is the set of profiles being disconnected, which views
 * can observe.
 */
import { t } from "@lingui/core/macro";
import { observable, runInAction } from "mobx";
import { canRunAsScript } from "../../../url/link-checks.ts";
import type { BrowserProfileRow, BrowserTabRow } from "../list/computer-settings-store.ts";
import type { ComputerPanel } from "../panel/computer-panel.ts";
import type { Confirmation } from "../panel/confirmations.ts";
import type { BrowserSessionRow } from "../panel/panel-rows.ts";
import type { ProxyChange } from "./browser-actions.ts";
import { browserProxyOf, wantsVerification } from "./browser-profile.ts";
import { browserProvider } from "./browser-providers.ts";

/**
 * onSelect returns nothing, so whoever draws the menu can neither wait for the work nor learn that
 * it failed. Failures have to be handled behind it.
 */
export interface BrowserMenuAction {
  label: string;
  danger?: boolean;
  disabled?: boolean;
  /** To be asked first. */
  confirm?: Confirmation;
  onSelect(): void;
}

/** What can be done with each row of a computer's browsers. A toast tells how it has ended. */
export class BrowserMenus {
  /** The profiles that are being disconnected. */
  private readonly disconnecting = observable.set<string>();

  constructor(private readonly panel: ComputerPanel) {}

  isDisconnecting({ id }: BrowserProfileRow): boolean {
    // The set is observable, so a view that asks here is drawn again when the profile enters or
    // leaves it.
    return this.disconnecting.has(id);
  }

  profile({ id, name, provider }: BrowserProfileRow): BrowserMenuAction[] {
    const { browsers } = this.panel.actions;
    const { canDeleteProfile, canDisconnect } = browserProvider(provider);
    const disconnect: BrowserMenuAction = {
      label: t`Disconnect`,
      onSelect: () => void this.disconnect(id),
    };
    const deletion: BrowserMenuAction = {
      label: t`Delete profile`,
      danger: true,
      confirm: deleteProfileConfirm(name),
      onSelect: () =>
        void this.tell(
          () => browsers.deleteProfile(id),
          t`Failed to delete profile`,
          t`Profile deleted`,
        ),
    };
    // The provider decides alone: Chrome and Brave get only Disconnect, the cloud browser only
    // Delete profile, and the built-in browser or an unknown provider an empty list.
    return [...(canDisconnect ? [disconnect] : []), ...(canDeleteProfile ? [deletion] : [])];
  }

  proxy(profile: BrowserProfileRow): BrowserMenuAction[] {
    const { browsers } = this.panel.actions;
    const { isDesired, canRetry } = browserProxyOf(profile);
    // No success text is passed to tell, so a change of the proxy that works shows no toast.
    const entry = (change: ProxyChange, label: string, failure: string): BrowserMenuAction => ({
      label,
      onSelect: () => void this.tell(() => browsers.changeProxy(profile.id, change), failure),
    });
    // Without a wanted proxy there is nothing to turn off, retry or rotate. With one in the state
    // "fallback-direct" the list reads Turn off, Retry, New identity; in other states Retry is
    // left out.
    if (!isDesired) return [entry("enable", t`Turn on`, t`Failed to enable proxy`)];
    return [
      entry("disable", t`Turn off`, t`Failed to disable proxy`),
      ...(canRetry ? [entry("retry", t`Retry`, t`Failed to retry proxy`)] : []),
      entry("rotate", t`New identity`, t`Failed to rotate proxy identity`),
    ];
  }

  verification(profile: BrowserProfileRow): BrowserMenuAction[] {
    const { browsers } = this.panel.actions;
    if (!browsers.isVerificationAvailable) {
      return [{ label: t`Unavailable`, disabled: true, onSelect() {} }];
    }
    const isOn = wantsVerification(profile);
    // The new value is fixed when the menu is built, not when it is clicked. An entry labelled
    // "Turn off" therefore sends false even if the row has changed in between.
    const change = () => browsers.setAutomaticVerification(profile.id, !isOn);
    return [
      {
        label: isOn ? t`Turn off` : t`Turn on`,
        onSelect: () => void this.tell(change, t`Failed to update automatic verification`),
      },
    ];
  }

  session({ provider }: BrowserProfileRow, { id, url }: BrowserSessionRow): BrowserMenuAction[] {
    const { actions, runtime } = this.panel;
    const { canEndSession, canOpen } = browserProvider(provider);
    const open: BrowserMenuAction = {
      label: t`Open`,
      disabled: !url,
      // Without an address the entry is disabled, so the empty string mainly satisfies the type.
      onSelect: () => void runtime.panes.navigation.smartOpenUrl(url ?? ""),
    };
    const end: BrowserMenuAction = {
      label: t`End session`,
      danger: true,
      onSelect: () =>
        void this.tell(
          () => actions.browsers.endSession(id),
          t`Failed to end session`,
          t`Session ended`,
        ),
    };
    return [...(canOpen ? [open] : []), ...(canEndSession ? [end] : [])];
  }

  tab({ id: profileId, provider }: BrowserProfileRow, tab: BrowserTabRow): BrowserMenuAction[] {
    const { id, title, url } = tab;
    const { actions, runtime } = this.panel;
    const { browser, canBrowse, panes, space } = runtime;
    const { navigation } = panes;
    const close: BrowserMenuAction = {
      label: t`Close tab`,
      danger: true,
      onSelect: () =>
        void this.tell(
          () => actions.browsers.closeTab(tab),
          t`Failed to close tab`,
          t`Browser tab closed`,
        ),
    };
    // An address of a page that anybody may have opened there.
    if (!url || canRunAsScript(url)) return [close];
    // Another member's page stays theirs, and its address opens as the user sees it.
    const ownProfileId = browser.getProfileIdForSpace(space.currentSpaceId ?? "") ?? profileId;
    // The id is kept only if the tab belongs to the profile of the open space. If that is profile
    // "a" and the tab is of "b", the id is undefined and only the address is passed on. Where the
    // space has no known profile, the fallback above makes both sides equal and the id stays.
    const browserTabId = profileId === ownProfileId ? id : undefined;
    const config = { type: "browser", browserTabId, url, title: title ?? undefined } as const;
    const { canOpen } = browserProvider(provider);
    const open: BrowserMenuAction = {
      label: canOpen ? t`Open tab` : t`Open URL`,
      // Opening as a resource beside other windows needs both a provider whose pages can be shown
      // here and a runtime that can browse. Otherwise the bare address goes to smartOpenUrl, as
      // for a session.
      onSelect: () =>
        void (canOpen && canBrowse
          ? navigation.openResource({ config: panes.besideOtherWindows(config) })
          : navigation.smartOpenUrl(url)),
    };
    return [open, close];
  }

  /**
   * The mark is taken away after a failure too, because tell catches the rejection and returns
   * normally. The second change needs its own runInAction, since code after an await no longer
   * belongs to an earlier action.
   */
  private async disconnect(profileId: string) {
    runInAction(() => this.disconnecting.add(profileId));
    await this.tell(
      () => this.panel.actions.browsers.disconnectProfile(profileId),
      t`Failed to disconnect browser`,
      t`Browser disconnected`,
    );
    runInAction(() => this.disconnecting.delete(profileId));
  }

  /**
   * Calls run inside the try, so that an error thrown before its promise exists is caught as well.
   * The promise returned here can therefore be left unawaited by the menu entries.
   */
  private async tell(run: () => Promise<void>, failure: string, success?: string) {
    const { toast } = this.panel.runtime;
    try {
      await run();
      if (success) toast.success(success);
    } catch {
      // The error itself is dropped; the user sees only the text chosen by the caller.
      toast.error(failure);
    }
  }
}

function deleteProfileConfirm(name: string): Confirmation {
  return {
    title: t`Delete profile`,
    message: t`Delete "${name}"? Saved logins and cookies in this profile will be lost, and its sessions will end.`,
    confirmLabel: t`Delete`,
  };
}
