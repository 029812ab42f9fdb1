/*
 * Offers a single sample app that can be installed and uninstalled in memory. Two observable flags
 * hold the whole state: one says whether the app is installed, the other whether its removal
 * awaits an answer. Removal takes two steps, from `requestUninstall` to either `uninstall` or
 * `cancelUninstall`; opening the app or its details only calls `sayNotThereYet`.
 */
import { action, observable } from "mobx";
import type { AppRuntime } from "../app-runtime.ts";
import { EmptyModule } from "../runtime-module.ts";
import { sayNotThereYet } from "./not-there-yet.ts";

export interface AppView {
  catalogId: string;
  title: string;
  subtitle?: string;
  publisher?: string;
  description?: string;
  iconUrl?: string;
  installDriveItemId?: string;
  slug: string;
  installed: boolean;
  isOwned: boolean;
  busy: boolean;
}

export interface AppCatalogEntry extends AppView {
  /** Of the type "system" for a built-in connector, whose provider `key` names. */
  source: { type: string; key?: string } | null;
  installations: { id: string; state: string; identity: { displayName?: string } | null }[];
}

const sampleApp = {
  catalogId: "sample",
  slug: "sample",
  title: "Sample app",
  publisher: "Tovane",
  description: "Stands in for the apps of the catalogue.",
  isOwned: false,
  busy: false,
};

/** A catalogue of one sample app, whose installation lasts as long as the page. */
export class AppsPlaceholder extends EmptyModule {
  /** The entries that can have installations; the sample has none. */
  readonly rows: readonly AppCatalogEntry[] = [];
  @observable private accessor isInstalled = false;
  @observable private accessor asksToUninstall = false;

  constructor(private readonly runtime: AppRuntime) {
    super();
  }

  get pendingUninstallApp(): AppView | null {
    return this.asksToUninstall ? this.viewByCatalogId(sampleApp.catalogId) : null;
  }

  viewByCatalogId(catalogId: string): AppView | null {
    // Spreads a new object for each call, so `installed` is the value at that moment and callers
    // can't change `sampleApp` through the view. Ids other than `sample` give null.
    return catalogId === sampleApp.catalogId ? { ...sampleApp, installed: this.isInstalled } : null;
  }

  openDetail(_catalogId: string) {
    sayNotThereYet(this.runtime);
  }

  openApp(_catalogId: string) {
    sayNotThereYet(this.runtime);
  }

  /**
   * Ignores the id and marks the sample as installed. No `await` comes before the write, so it
   * still runs inside the MobX action.
   */
  @action async install(_catalogId: string): Promise<void> {
    this.isInstalled = true;
  }

  @action requestUninstall(_catalogId: string) {
    this.asksToUninstall = true;
  }

  /**
   * Changes both flags in one action, so observers never see the app removed while the question
   * about it is still open.
   */
  @action async uninstall(_catalogId: string): Promise<void> {
    this.isInstalled = false;
    this.asksToUninstall = false;
  }

  @action cancelUninstall() {
    this.asksToUninstall = false;
  }
}
