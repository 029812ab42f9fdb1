/*
 * Holds the vault's place among the tabs before and after its page exists. The page's class is
 * imported only as a type, so `open` gets it as an argument and builds the page once. A target
 * given to `show` earlier waits in the tab until `open` hands it over.
 */
import { t } from "@lingui/core/macro";
import { action, observable, observableRef } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import type { TabIcon } from "../../ground/icons/tab-icon.ts";
import type { AsksBeforeClosing, TabBase, TabCloseConfirm } from "../../workspace/tabs/open-tab.ts";
import type { OpenVault, VaultTarget } from "./open-vault.ts";

/** The secrets of the space in a tab. */
export class VaultTab implements TabBase<"vault">, AsksBeforeClosing {
  readonly type = "vault";
  readonly config = { type: "vault" } as const;
  readonly tabIcon: TabIcon = { kind: "static", icon: "vault" };
  /** Null until the tab is first shown. */
  @observableRef accessor vault: OpenVault | null = null;
  @observable accessor pendingClose = false;
  /** What a link has asked for before that. */
  private target: VaultTarget | null = null;

  constructor(
    readonly id: string,
    private readonly runtime: AppRuntime,
  ) {}

  dispose() {
    this.vault?.close();
  }

  get title(): string {
    return t`Vault`;
  }

  get displayTitle(): string {
    return this.title;
  }

  get tabSubtitle(): string {
    return this.title;
  }

  /** The code of the page comes with its view. */
  @action open(Vault: typeof OpenVault) {
    // Another call must keep the page: a new one would take its place without the old one being
    // closed.
    if (this.vault) return;
    this.vault = new Vault(this.runtime);
    if (this.target) this.vault.show(this.target);
  }

  show(target: VaultTarget) {
    // Only the latest target waits: of two calls before the first view, the second counts.
    if (this.vault) this.vault.show(target);
    else this.target = target;
  }

  @action setPendingClose(isPending: boolean) {
    this.pendingClose = isPending;
  }

  getCloseConfirm(): TabCloseConfirm | null {
    const stay = () => this.setPendingClose(false);
    const close = () => this.runtime.panes.closeTabById(this.id, { force: true });
    // Without a page there is nothing to ask about, so the tab answers null.
    return this.vault?.closeConfirm(stay, close) ?? null;
  }
}
