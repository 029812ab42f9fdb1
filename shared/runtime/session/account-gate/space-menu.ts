/*
 * Turns the accounts of the runtime into the menu and carries out the choice of a space. The
 * groups feed both the entries and the look-up by id, so what was shown is what `select` finds. A
 * choice first passes the gate's question about open pages, then changes either the space or the
 * whole session.
 */
import { t } from "@lingui/core/macro";
import { computed } from "mobx";
import type { MenuEntry } from "../../../types/menu.ts";
import type { AccountGateStore } from "./account-gate-store.ts";
import {
  accountSwitchMenuEntries,
  type SpaceMenuGroup,
  type SpaceMenuItem,
} from "./account-menu-entries.ts";

/** The account menu: where the window is, and every space of every account that it could go to. */
export class SpaceMenu {
  constructor(readonly gate: AccountGateStore) {}

  /**
   * The account must match too, since the current space's id may also occur under another account.
   */
  @computed get groups(): SpaceMenuGroup[] {
    const { accounts, session, space } = this.gate.runtime;
    return accounts.accounts.map((account) => ({
      accountId: account.id,
      label: account.email,
      spaces: this.gate.spacesForAccount(account).map(({ id, name }) => ({
        id: `${account.id}:${id}`,
        accountId: account.id,
        spaceId: id,
        label: name,
        selected: session.user?.id === account.id && space.currentSpaceId === id,
      })),
    }));
  }

  /**
   * The name and the seed have stand-by values for the time when no space is current.
   */
  @computed get menuItems(): MenuEntry[] {
    const { platform, session, space, updates } = this.gate.runtime;
    const label = space.currentSpace?.name ?? t`Space`;
    const seed = space.currentSpaceId ?? "space";
    return [
      {
        type: "identity",
        id: "current-space",
        label,
        description: session.user?.email,
        avatar: { seed, label, src: space.currentSpaceLogoUrl, kind: "space" },
      },
      { type: "separator", id: "identity-divider" },
      ...accountSwitchMenuEntries(this.groups, platform, updates.phase === "downloaded"),
    ];
  }

  item(id: string): SpaceMenuItem | null {
    return this.groups.flatMap(({ spaces }) => spaces).find((item) => item.id === id) ?? null;
  }

  /** Goes to the space of an id that `item` knows. */
  async select(id: string): Promise<void> {
    const item = this.item(id);
    if (!item) throw new Error(`Unknown account space menu item: ${id}`);
    const { accountId, spaceId } = item;
    const { logger, session, space, toast } = this.gate.runtime;
    // Asked before anything changes, so a refusal leaves session and space as they were.
    if (!(await this.gate.mayEndPages(accountId, spaceId))) return;
    try {
      // Within the account in use only the space changes. For any other the session is entered
      // anew, and "logged-out" is an answer rather than an error: it leads to the sign-in form.
      if (session.user?.id === accountId) {
        await space.setCurrentSpace(spaceId);
      } else if ((await session.enter(accountId, { spaceId })) === "logged-out") {
        this.gate.startLogin(accountId);
      }
    } catch (error) {
      logger.error("account-space-menu", "space switch failed", error);
      toast.error(t`Couldn't switch spaces`);
    }
  }
}
