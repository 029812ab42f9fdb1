import { t } from "@lingui/core/macro";
import { action, computed, observable, observableRef, reaction, runInAction, when } from "mobx";
import { foldLetters } from "../../../fold-letters.ts";
import { grouped } from "../../../grouped.ts";
import { compareTexts } from "../../../locale/lists.ts";
import { selectApps } from "../../../sync/queries/apps.ts";
import { noQuery } from "../../../sync/queries/sql.ts";
import { toError } from "../../../to-error.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { failureText } from "../../ground/api/failure-text.ts";
import { expectOkResponse, isAuthRequiredError } from "../../ground/api/responses.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import { SpaceRows } from "../../ground/sync/space-rows.ts";
import type { OpenOptions } from "../../workspace/panes/open-defaults.ts";
import { type AppCatalogEntry, type AppInstallRow, CatalogEntries } from "./catalog-entry.ts";
import { InstallRows } from "./install-rows.ts";
import { LaunchIdentities } from "./launch-identities.ts";

/** An install or uninstall under way. */
interface RunningAction {
  kind: "install" | "uninstall";
  catalogId: string;
}

const none: readonly never[] = [];

/** The apps of the catalogue, joined with what the open space has installed of them. There is one, from `catalogOf`. */
export class AppCatalog {
  @observable accessor searchQuery = "";
  @observable accessor filter: "discover" | "installed" = "discover";
  /** Why the last installation or removal has failed. */
  @observable accessor error: string | null = null;
  @observable accessor infoModalOpen = false;
  /** There is one at a time. */
  @observableRef private accessor running: RunningAction | null = null;

  private readonly catalog: SpaceRows;
  private readonly installRows: InstallRows;
  private readonly entries: CatalogEntries;
  private readonly launches: LaunchIdentities;
  private readonly launchErrors = observable.map<string, string | null>();
  private readonly stopFollowing: Disposer;

  constructor(private readonly runtime: AppRuntime) {
    this.catalog = new SpaceRows(runtime, (spaceId) => (spaceId ? selectApps() : noQuery));
    this.installRows = new InstallRows(runtime);
    this.entries = new CatalogEntries(runtime);
    this.launches = new LaunchIdentities(runtime);
    this.stopFollowing = reaction(
      () => this.place,
      () => this.leaveSpace(),
    );
  }

  close() {
    this.stopFollowing();
    this.catalog.close();
    this.installRows.close();
    this.leaveSpace();
    this.launches.close();
  }

  /** Before that the lists are empty for lack of an answer. */
  get isRead(): boolean {
    return this.catalog.isRead && this.installRows.isRead;
  }

  /** By slug. An entry stays the same object until something in it changes. */
  @computed get rows(): readonly AppCatalogEntry[] {
    const { busyCatalogId } = this;
    const { currentSpaceId } = this.runtime.space;
    const installs = grouped(this.installs, ({ app_id }) => app_id);
    return this.sortedCatalog.map((row) =>
      this.entries.entryOf(row, {
        isOwned: currentSpaceId !== null && row.space_id === currentSpaceId,
        busy: row.id === busyCatalogId,
        installs: installs.get(String(row.id)) ?? none,
      }),
    );
  }

  /** What the list of apps shows. */
  @computed get filteredRows(): readonly AppCatalogEntry[] {
    const wanted = foldLetters(this.searchQuery.trim());
    return this.apps.filter((app) => {
      if (this.filter === "installed" ? !app.installed : !app.isListedInStore) return false;
      const texts = [app.title, app.slug, app.subtitle, app.publisher];
      return texts.some((text) => foldLetters(text ?? "").includes(wanted));
    });
  }

  get installedCount(): number {
    return this.apps.filter(({ installed }) => installed).length;
  }

  get selectedApp(): AppCatalogEntry | null {
    return this.viewByCatalogId(this.runtime.apps.selectedCatalogId);
  }

  get pendingUninstallApp(): AppCatalogEntry | null {
    return this.viewByCatalogId(this.runtime.apps.pendingUninstallCatalogId);
  }

  get busyCatalogId(): string | null {
    return this.running?.catalogId ?? null;
  }

  viewByCatalogId(catalogId: string | null): AppCatalogEntry | null {
    return (catalogId && this.rows.find((entry) => entry.catalogId === catalogId)) || null;
  }

  get installs(): readonly AppInstallRow[] {
    return this.installRows.rows;
  }

  /** Shows what will come of an action; the next rows of the database take its place. */
  changeInstalls(change: (rows: readonly AppInstallRow[]) => readonly AppInstallRow[]) {
    this.installRows.change(change);
  }

  /** Shows what the service has made of an account; null once it is disconnected. */
  expectInstall(id: string, row: AppInstallRow | null) {
    this.installRows.expect(id, row);
  }

  @action setSearchQuery(query: string) {
    this.searchQuery = query;
  }

  @action setFilter(filter: "discover" | "installed") {
    this.filter = filter;
  }

  @action openInfoModal() {
    this.infoModalOpen = true;
  }

  @action closeInfoModal() {
    this.infoModalOpen = false;
  }

  openApp(catalogId: string, options: OpenOptions = {}) {
    const spaceId = this.runtime.space.currentSpaceId;
    const entry = this.viewByCatalogId(catalogId);
    if (!spaceId || !entry?.installDriveItemId) return;
    const { installDriveItemId: appId, title: appName, iconUrl } = entry;
    void this.getLaunchIdentityToken(appId);
    this.runtime.customize.close();
    const config = { type: "app", appId, appName, spaceId, iconUrl } as const;
    this.runtime.panes.navigation.openResource({ ...options, config });
  }

  async install(catalogId: string): Promise<void> {
    const { api, space } = this.runtime;
    const spaceId = space.currentSpaceId;
    if (!spaceId || this.running) return;
    const name = this.viewByCatalogId(catalogId)?.title ?? catalogId;
    const expected = installingRow(`optimistic:${catalogId}`, catalogId, name);
    this.changeInstalls((rows) => [...rows, expected]);
    const failure = await this.run(
      { kind: "install", catalogId },
      () => api.rpc.post("/apps/:catalogId/install", { param: { catalogId }, json: { spaceId } }),
      (rows) => rows.some((row) => row.app_id === catalogId && row !== expected),
    );
    if (!failure) return;
    this.changeInstalls((rows) => rows.filter((row) => row !== expected));
    this.report(installFailure(failure, t`Failed to install app`));
  }

  async uninstall(catalogId: string): Promise<void> {
    const installed = this.installs.find((row) => row.app_id === catalogId);
    if (!installed || this.running) return;
    const { id: itemId } = installed;
    this.changeInstalls((rows) => rows.filter(({ id }) => id !== itemId));
    const failure = await this.run(
      { kind: "uninstall", catalogId },
      () => this.runtime.api.rpc.post("/apps/:itemId/uninstall", { param: { itemId } }),
      (rows) => rows.every(({ id }) => id !== itemId),
    );
    if (!failure) return;
    this.changeInstalls((rows) => [...rows.filter(({ id }) => id !== itemId), installed]);
    this.report(installFailure(failure, t`Failed to uninstall app`));
  }

  /** By it an app learns who uses it. Null without a space, or when the service gives none. */
  async getLaunchIdentityToken(itemId: string): Promise<string | null> {
    const { place } = this;
    const { currentSpaceId } = this.runtime.space;
    if (!currentSpaceId) return null;
    try {
      const token = await this.launches.tokenFor(itemId, currentSpaceId);
      this.setLaunchError(itemId, null);
      return token;
    } catch (error) {
      if (place !== this.place) return null;
      this.setLaunchError(itemId, installFailure(error, t`Failed to authorize app`));
      return null;
    }
  }

  /** Why the installed app has got no token. */
  launchErrorOf(itemId: string): string | null {
    return this.launchErrors.get(itemId) ?? null;
  }

  /** Where an installed app is, once its token was asked for. */
  resolvedLaunchFor(itemId: string): string | null {
    return this.launches.urlOf(itemId);
  }

  /** Who works where. */
  private get place(): string {
    return `${this.runtime.session.user?.id}/${this.runtime.space.currentSpaceId}`;
  }

  /** Without the connectors, which have a list of their own. */
  @computed private get apps(): readonly AppCatalogEntry[] {
    return this.rows.filter(({ isConnector }) => !isConnector);
  }

  @computed private get sortedCatalog() {
    return this.catalog.rows.toSorted((a, b) => compareTexts(String(a.slug), String(b.slug)));
  }

  /** Lasts until the rows show what the service has done. A failure in a space that was left concerns nobody. */
  @action private async run(
    running: RunningAction,
    request: () => Promise<Response>,
    isDone: (rows: readonly AppInstallRow[]) => boolean,
  ): Promise<unknown> {
    this.running = running;
    this.error = null;
    const failure = await expectOkResponse(request()).then(() => null, toError);
    if (!failure) await when(() => this.running !== running || isDone(this.installs));
    if (this.running !== running) return null;
    runInAction(() => {
      this.running = null;
      this.runtime.apps.cancelUninstall();
    });
    return failure;
  }

  /** Apps are also installed from a conversation, which shows no errors of this store. */
  private report(failure: string | null) {
    const { customize, toast } = this.runtime;
    if (customize.isOpen) this.setError(failure);
    else if (failure) toast.error(failure);
  }

  @action private setError(error: string | null) {
    this.error = error;
  }

  @action private setLaunchError(itemId: string, error: string | null) {
    this.launchErrors.set(itemId, error);
  }

  @action private leaveSpace() {
    this.searchQuery = "";
    this.filter = "discover";
    this.runtime.apps.closeDetail();
    this.runtime.apps.cancelUninstall();
    this.infoModalOpen = false;
    this.running = null;
    this.error = null;
    this.launchErrors.clear();
    this.launches.clear();
  }
}

/** Made with the first view that shows an app or a connector. */
export function catalogOf(runtime: AppRuntime): AppCatalog {
  runtime.apps.catalog ??= new AppCatalog(runtime);
  return runtime.apps.catalog;
}

/** Null for the end of a session, which has a page of its own. */
export function installFailure(error: unknown, fallback: string): string | null {
  return isAuthRequiredError(error) ? null : failureText(error) || fallback;
}

/** Stands for an installation until its row comes. */
export function installingRow(id: string, catalogId: string, name: string): AppInstallRow {
  return {
    id,
    name,
    app_id: catalogId,
    app_managed: 1,
    credential_id: null,
    app_installation_state: "installing",
    app_installation_identity: null,
    app_installation_error: null,
    created_at: Date.now(),
  };
}
