import { plural, t } from "@lingui/core/macro";
import { action, computed, observable, observableRef, reaction, runInAction } from "mobx";
import { translate } from "../../../locale/i18n.ts";
import { joinList } from "../../../locale/lists.ts";
import {
  type BrowserImportCounts,
  type BrowserImportDataType,
  type BrowserImportDetection,
  type BrowserImportPreview,
  type BrowserImportRequest,
  type BrowserImportRun,
  browserImportDataTypes,
  type DetectedBrowser,
} from "../../../types/browser-import.ts";
import type { BrowserImportPhase } from "../../../types/browser-import-panel.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { failureText } from "../../ground/api/failure-text.ts";
import { readJsonResponse } from "../../ground/api/responses.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";
import { dataTypeTexts } from "./data-type-texts.ts";
import { countsOf, hasFailed, importedIn } from "./import-counts.ts";
import { bringPages } from "./imported-pages.ts";

type TypeProgress = "pending" | "done" | "error";

/** Brings what another browser of this device has into the open space. An import goes on while its dialog is closed. */
export class BrowserImportStore implements RuntimeModule {
  @observable accessor isOpen = false;
  @observable accessor phase: BrowserImportPhase = "idle";
  @observable accessor error: string | null = null;
  @observableRef accessor detectedBrowsers: readonly DetectedBrowser[] = [];
  @observable accessor selectedBrowserId: string | null = null;
  @observable accessor selectedProfile: string | null = null;
  readonly enabledDataTypes = observable.set<BrowserImportDataType>(browserImportDataTypes);
  @observable accessor masterPassword: string | null = null;
  @observable accessor passwordsCsvPath: string | null = null;
  @observableRef accessor preview: BrowserImportPreview | null = null;
  @observableRef accessor importCounts: BrowserImportCounts | null = null;
  readonly importProgress = observable.map<BrowserImportDataType, TypeProgress>();
  /** The last one. An answer to any other counts no more. */
  private question: AbortController | null = null;
  private readonly disposers = new Disposers();

  constructor(readonly runtime: AppRuntime) {}

  init() {
    this.disposers.add(
      reaction(
        () => this.runtime.session.user?.id,
        () => this.giveUp(),
      ),
      reaction(
        () => this.runtime.space.currentSpaceId,
        () => this.dismiss(),
      ),
    );
  }

  close() {
    this.disposers.dispose();
    this.giveUp();
  }

  get selectedBrowser(): DetectedBrowser | null {
    return this.detectedBrowsers.find(({ id }) => id === this.selectedBrowserId) ?? null;
  }

  @computed get previewTotal(): number {
    return importedIn(Object.values(this.preview?.counts ?? {}));
  }

  get canScan(): boolean {
    const isChosen = this.selectedBrowser !== null && this.selectedProfile !== null;
    return isChosen && this.enabledDataTypes.size > 0 && !this.isImporting;
  }

  get canImport(): boolean {
    return this.phase === "preview" && this.preview !== null;
  }

  /** Begins anew, or shows the import that is under way. */
  @action open() {
    if (this.isImporting) this.isOpen = true;
    else this.startAnew();
  }

  @action startAnew() {
    this.reset();
    this.isOpen = true;
    void this.detect();
  }

  @action dismiss() {
    this.isOpen = false;
    if (!this.isImporting) this.reset();
  }

  @action reset() {
    this.forgetQuestion();
    this.phase = "idle";
    this.error = null;
    this.detectedBrowsers = [];
    this.selectedBrowserId = null;
    this.selectedProfile = null;
    this.enabledDataTypes.replace(browserImportDataTypes);
    this.masterPassword = null;
    this.passwordsCsvPath = null;
    this.preview = null;
    this.importCounts = null;
    this.importProgress.clear();
  }

  detect(): Promise<void> {
    return this.ask("detecting", async () => {
      await this.runtime.computer.waitForDevice();
      const { spaceId, computerId } = this.place;
      const request = { param: { spaceId }, json: { computerId } };
      const { browsers } = await readJsonResponse<BrowserImportDetection>(
        this.runtime.api.rpc.post("/spaces/:spaceId/browsers/import/detect", request),
      );
      if (browsers.length === 0) throw new Error(t`No browsers detected on this device`);
      return () => {
        this.detectedBrowsers = browsers;
        this.phase = "idle";
      };
    });
  }

  @action selectBrowser(id: string) {
    if (this.isImporting) return;
    this.selectedBrowserId = id;
    this.selectedProfile = this.selectedBrowser?.profiles[0] ?? null;
    this.masterPassword = null;
    this.passwordsCsvPath = null;
    this.dropPreview();
  }

  @action selectProfile(profile: string) {
    if (this.isImporting) return;
    this.selectedProfile = profile;
    this.dropPreview();
  }

  @action toggleDataType(type: BrowserImportDataType) {
    if (this.isImporting) return;
    if (!this.enabledDataTypes.delete(type)) this.enabledDataTypes.add(type);
    this.dropPreview();
  }

  @action setMasterPassword(password: string | null) {
    this.masterPassword = password;
  }

  @action setPasswordsCsvPath(path: string | null) {
    this.passwordsCsvPath = path;
  }

  async scan(): Promise<void> {
    if (!this.canScan) return;
    this.dropPreview();
    await this.ask("detecting", async (signal) => {
      const { request, runtime } = this;
      const { spaceId } = request.param;
      const partition = await runtime.browser.profilePartitionForSpace(spaceId);
      const scan = await readJsonResponse<BrowserImportRun>(
        runtime.api.rpc.post("/spaces/:spaceId/browsers/import/scan", request, { signal }),
      );
      const counts = await bringPages("scan", runtime, { spaceId, partition }, scan);
      return () => {
        this.preview = { counts };
        this.phase = "preview";
      };
    });
  }

  async runImport(): Promise<void> {
    if (!this.canImport) return;
    const types = [...this.enabledDataTypes];
    this.importProgress.replace(types.map((type) => [type, "pending"]));
    await this.ask("importing", async (signal) => {
      const { request, runtime } = this;
      const { spaceId } = request.param;
      const { bookmarks, browser } = runtime;
      const partition = await browser.profilePartitionForSpace(spaceId);
      const bar = (await bookmarks.readTree()).root("bar");
      const run = await readJsonResponse<BrowserImportRun>(
        runtime.api.rpc.post("/spaces/:spaceId/browsers/import/run", request),
      );
      if (signal.aborted) return () => {};
      if (bar?.children.length === 0 && run.counts.bookmarks?.imported) bookmarks.revealBar();
      const found = await bringPages("import", runtime, { spaceId, partition }, run);
      return () => {
        this.importCounts = found;
        for (const type of types) {
          this.importProgress.set(type, hasFailed(countsOf(type, found)) ? "error" : "done");
        }
        this.phase = "done";
      };
    });
    if (!this.isOpen) this.tellOfEnd();
  }

  /** What runs at the service goes on there. */
  @action private giveUp() {
    this.isOpen = false;
    this.reset();
  }

  private get isImporting(): boolean {
    return this.phase === "importing";
  }

  private get place(): { spaceId: string; computerId: string } {
    const { computer, space } = this.runtime;
    const [spaceId, computerId] = [space.currentSpaceId, computer.deviceComputerId];
    if (!spaceId) throw new Error(t`No active space`);
    if (!computerId) {
      throw new Error(
        t`Browser import requires the Tovane desktop app to be running on this device.`,
      );
    }
    return { spaceId, computerId };
  }

  private get request(): { param: { spaceId: string }; json: BrowserImportRequest } {
    const { spaceId, computerId } = this.place;
    const json: BrowserImportRequest = {
      computerId,
      browser: this.selectedBrowserId ?? "",
      profile: this.selectedProfile ?? "",
      include: browserImportDataTypes.filter((type) => this.enabledDataTypes.has(type)),
      masterPassword: this.masterPassword || undefined,
      passwordsCsvPath: this.passwordsCsvPath || undefined,
    };
    return { param: { spaceId }, json };
  }

  /** With it goes the answer that a scan still owes. */
  @action private dropPreview() {
    this.forgetQuestion();
    this.preview = null;
    this.phase = "idle";
    this.error = null;
  }

  private forgetQuestion() {
    this.question?.abort();
    this.question = null;
  }

  /** `put` answers what takes over its findings. The signal tells it that nobody waits for them. */
  private async ask(
    phase: BrowserImportPhase,
    put: (signal: AbortSignal) => Promise<() => void>,
  ): Promise<void> {
    this.forgetQuestion();
    const question = new AbortController();
    runInAction(() => {
      this.question = question;
      this.phase = phase;
      this.error = null;
    });
    let take: () => void;
    try {
      take = await put(question.signal);
    } catch (error) {
      take = () => {
        this.phase = "error";
        this.error = failureText(error);
      };
    }
    if (!question.signal.aborted) runInAction(take);
  }

  /** In place of the dialog. */
  private tellOfEnd() {
    const { error, importCounts, runtime } = this;
    const browserName = this.selectedBrowser?.displayName ?? "";
    if (error) runtime.toast.error(t`The import from ${browserName} has failed: ${error}`);
    if (importCounts) {
      const count = importedIn(Object.values(importCounts));
      const items = plural(count, { one: "# item", other: "# items" });
      runtime.toast.success(t`${items} imported from ${browserName}`);
      const failed = browserImportDataTypes
        .filter((type) => this.importProgress.get(type) === "error")
        .map((type) => translate(dataTypeTexts[type].title));
      if (failed.length > 0)
        runtime.toast.error(t`Not imported from ${browserName}: ${{ failed: joinList(failed) }}`);
      for (const count of Object.values(importCounts)) {
        if (count.error && !hasFailed([count])) runtime.toast.error(count.error);
      }
    }
    this.reset();
  }
}
