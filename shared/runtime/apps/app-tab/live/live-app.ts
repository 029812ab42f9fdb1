/*
 * Tells how the released version of an app stands, and carries out what its user does with it:
 * opening, pausing, making it public or deleting it. Its state is derived from the app's data and
 * production rows, with a `SavedValue` each for pausing and access, so that a change shows before
 * the rows have it. `init` starts a reaction that checks the page's health when the address to ask
 * changes, and `close` ends it. A change that the service refuses ends in a toast, not in a
 * rejected promise.
 */
import { t } from "@lingui/core/macro";
import { computed, observable, reaction, runInAction } from "mobx";
import { SERVICE_APP_DOMAIN } from "../../../../build-settings/public-addresses.ts";
import { textOf } from "../../../../json.ts";
import { appHostUrl } from "../../../../url/app-address.ts";
import { failureText } from "../../../ground/api/failure-text.ts";
import { readJsonResponse } from "../../../ground/api/responses.ts";
import { Disposers } from "../../../ground/stores/disposers.ts";
import { catalogOf } from "../../catalog/app-catalog.ts";
import type { OpenApp } from "../open-app.ts";
import type { AppRuntimeRow } from "../preview-intent.ts";
import { requireOk } from "./app-request.ts";
import { SavedValue } from "./saved-value.ts";

/** The released version of an app: what its users get. */
export class LiveApp {
  /** Its page did not answer when it was asked last. */
  @observable accessor isUnreachable = false;
  @observable accessor isDeleting = false;
  private readonly publicAccess = new SavedValue(
    () => this.app.data.isPublic,
    () => this.app.isSample,
  );
  /**
   * True means paused. The rows tell it by their desired state, so it turns before the processes
   * have really stopped or started.
   */
  private readonly pause = new SavedValue(
    () => this.areRowsStopped,
    () => this.app.isSample,
  );
  private readonly disposers = new Disposers();

  constructor(private readonly app: OpenApp) {}

  init() {
    this.disposers.add(
      reaction(
        () => this.askedAddress,
        (address) => void this.checkHealth(address),
        { fireImmediately: true },
      ),
    );
  }

  close() {
    this.disposers.dispose();
  }

  get isPublished(): boolean {
    return this.app.data.publishedAt !== null;
  }

  /** There is a released version, though it may be paused. */
  get canOpen(): boolean {
    const { data, draft } = this.app;
    if (data.deployedCommitHash) return true;
    // Without a deployed commit, the app still counts as released when the draft needs no release
    // and its current commit is the published one.
    return !draft.needsRelease && this.isPublished && data.commitHash === data.publishedCommitHash;
  }

  /** Its own address, which lasts whatever name the app gets, or that of an installed app. Null for an app without a page. */
  get url(): string | null {
    const { appId, catalogEntry, runtime } = this.app;
    const host = textOf(this.pageRow?.fly_app_name);
    // The host of the page's own row comes first. Only without one is the catalog asked for a
    // resolved launch, and last comes the launch address in the definition, if it is of type
    // `url`.
    if (host) return appHostUrl(`${host}.${SERVICE_APP_DOMAIN}`, runtime.api.baseUrl);
    const launch = catalogEntry?.definition.launch;
    return (
      catalogOf(runtime).resolvedLaunchFor(appId) ??
      ((launch?.type === "url" && launch.url) || null)
    );
  }

  open() {
    if (this.url) this.app.openPublished("Open published app", this.url);
  }

  // ---- pausing

  /** Something of it runs, or is to. */
  get canPause(): boolean {
    return this.canOpen && this.rows.length > 0;
  }

  get isPaused(): boolean {
    return this.pause.value;
  }

  get isChangingPause(): boolean {
    return this.pause.isSaving;
  }

  togglePause(): Promise<void> {
    // The target is fixed before anything is sent: an app that runs gives true, so `pause` is sent
    // and `isPaused` is true at once.
    const isPaused = !this.isPaused;
    const action = isPaused ? "pause" : "resume";
    return this.change(`${isPaused ? "Pause" : "Resume"} production`, this.pause, isPaused, () =>
      requireOk(
        this.app.runtime.api.rpc.post("/apps/:appId/production-lifecycle", {
          param: { appId: this.app.appId },
          json: { action },
        }),
        t`Failed to update production`,
      ),
    );
  }

  // ---- access

  /** Anyone may open it, without an account. */
  get isPublic(): boolean {
    return this.publicAccess.value;
  }

  get isSavingAccess(): boolean {
    return this.publicAccess.isSaving;
  }

  async setPublic(isPublic: boolean): Promise<void> {
    // Compares with the shown value, which may be one that is still being saved, not with what the
    // rows have.
    if (!this.isPublished || isPublic === this.isPublic) return;
    const { appId, runtime } = this.app;
    const label = isPublic ? "Make app public" : "Make app private";
    await this.change(label, this.publicAccess, isPublic, () =>
      requireOk(
        runtime.api.rpc.patch("/apps/:appId/visibility", { param: { appId }, json: { isPublic } }),
        t`Failed to update public access`,
      ),
    );
  }

  // ---- deletion

  /** With its files, its addresses and its releases. Its tabs close when its row goes. */
  async delete(): Promise<void> {
    const { appId, name, runtime, tab } = this.app;
    if (this.isDeleting) return;
    const isMeant = await runtime.confirm({
      title: t`Delete ${name}?`,
      description: t`Permanently delete this app.`,
      confirmLabel: t`Delete app`,
      danger: true,
    });
    // `isDeleting` is set only after the user has agreed, so a dismissed dialog leaves nothing to
    // undo.
    if (isMeant) await this.app.carryOut("Delete app", () => this.sendDeletion(appId, tab.id));
  }

  private async sendDeletion(appId: string, tabId: string): Promise<void> {
    const { runtime } = this.app;
    const setDeleting = (isDeleting: boolean) =>
      runInAction(() => {
        this.isDeleting = isDeleting;
      });
    setDeleting(true);
    try {
      const request = runtime.api.rpc.post("/apps/:appId/delete", { param: { appId } });
      await requireOk(request, t`Failed to delete app`);
      // Reached only when the service has agreed; after a refusal the tab stays open.
      runtime.panes.closeTabById(tabId, { force: true });
    } catch (error) {
      runtime.toast.error(failureText(error));
    }
    // Runs after success and failure alike, since the catch above doesn't throw again.
    setDeleting(false);
  }

  private async change<Value>(
    label: string,
    saved: SavedValue<Value>,
    value: Value,
    send: () => Promise<void>,
  ): Promise<void> {
    // A second change during the first is dropped, not queued. `togglePause` and `setPublic` each
    // pass their own `SavedValue`, so one doesn't block the other.
    if (saved.isSaving) return;
    try {
      // `save` puts the old value back before it throws, so the toast appears when the change is
      // already taken back.
      await saved.save(value, () => this.app.carryOut(label, send));
    } catch (error) {
      this.app.runtime.toast.error(failureText(error));
    }
  }

  // ---- its rows

  @computed private get rows(): readonly AppRuntimeRow[] {
    return this.app.data.runtimeRows.filter(({ mode }) => mode === "production");
  }

  private get pageRow(): AppRuntimeRow | undefined {
    return this.rows.find(({ component_type }) => component_type === "ui");
  }

  private get areRowsStopped(): boolean {
    const { data } = this.app;
    const isStopped = (row: AppRuntimeRow) => data.newest(row, "desired_state") === "stopped";
    // `every` is true of an empty list, so without the length check an app with no production rows
    // would count as paused.
    return this.rows.length > 0 && this.rows.every(isStopped);
  }

  // ---- its health

  /** Set while its page is to answer and somebody looks. Each change of it is a reason to ask, and nothing else is. */
  private get askedAddress(): string | null {
    const { data, runtime, tab } = this.app;
    const state = this.pageRow && data.newest(this.pageRow, "observed_state");
    // A page in state `error` is asked too, but one that is still starting is not. When it gets to
    // `running`, the address goes from null to a string, and that triggers the check.
    const hasStarted = state === "running" || state === "error";
    const isWanted = hasStarted && !this.isPaused && !this.isChangingPause;
    return isWanted && runtime.panes.isTabShown(tab.id) ? this.url : null;
  }

  private async checkHealth(address: string | null): Promise<void> {
    // Null only means that there is nothing to ask now; `isUnreachable` keeps the last answer.
    if (!address) return;
    const { appId, runtime } = this.app;
    const request = runtime.api.rpc.get("/apps/:appId/check-deploy", { param: { appId } });
    // A request that fails becomes null and so counts as unreachable, like any answer whose
    // `reachable` isn't exactly true.
    const answer = await readJsonResponse<{ reachable?: unknown }>(request).catch(() => null);
    runInAction(() => {
      // By now the app may be paused or its tab hidden. The answer is dropped then, as the address
      // is no longer the one to ask.
      if (address === this.askedAddress) this.isUnreachable = answer?.reachable !== true;
    });
  }
}
