import { t } from "@lingui/core/macro";
import { computed } from "mobx";
import { textOf } from "../../../json.ts";
import type { AppLogsTabConfig } from "../../../types/tab-config.ts";
import { entranceParam } from "../../../url/app-address.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { failureText } from "../../ground/api/failure-text.ts";
import { readJsonResponse } from "../../ground/api/responses.ts";
import type { UnsentEntries } from "../../ground/unsent/unsent-entries.ts";
import type { PaletteAction } from "../../workspace/palette/palette-records.ts";
import { catalogOf } from "../catalog/app-catalog.ts";
import type { AppCatalogEntry } from "../catalog/catalog-entry.ts";
import { AppCheckoutComputer } from "./app-checkout-computer.ts";
import { appCommands } from "./app-commands.ts";
import { AppDetails } from "./app-details.ts";
import { appIssue } from "./app-issue.ts";
import { AppPreviewStore } from "./app-preview-store.ts";
import type { AppTab } from "./app-tab.ts";
import { AppTabData } from "./app-tab-data.ts";
import { AppDomain } from "./live/app-domain.ts";
import { AppNaming } from "./live/app-naming.ts";
import { LiveApp } from "./live/live-app.ts";
import type { PreviewIssue } from "./preview-issue.ts";
import {
  missingPageReason,
  type PreviewIntentControl,
  type PreviewPhase,
  type PreviewToolbarStatus,
  previewIntentControl,
  previewPhase,
  previewToolbarStatus,
} from "./preview-phase.ts";
import { ProcessCard } from "./process-card.ts";
import { AppDraft } from "./releases/app-draft.ts";
import { DeployHistory } from "./releases/deploy-history.ts";

/** What an app asks of its tab. */
export interface AppTabState {
  readonly id: string;
  /** The sample state that stands in the app's place. */
  readonly mockMode: string | null;
}

/** An app that a tab shows. Its parts reach each other through it; another app is another object. */
export class OpenApp {
  readonly data: AppTabData;
  readonly details: AppDetails;
  readonly computer: AppCheckoutComputer;
  readonly preview: AppPreviewStore;
  readonly releases: DeployHistory;
  readonly draft: AppDraft;
  readonly live: LiveApp;
  readonly naming: AppNaming;
  readonly domain: AppDomain;
  private readonly processCards = new Map<string, ProcessCard>();

  constructor(
    readonly runtime: AppRuntime,
    readonly tab: AppTabState,
    readonly spaceId: string,
    /** The app's item in the drive. */
    readonly appId: string,
  ) {
    this.data = new AppTabData(runtime, appId);
    this.details = new AppDetails(this.data);
    this.computer = new AppCheckoutComputer(runtime, this);
    this.preview = new AppPreviewStore(this);
    this.releases = new DeployHistory(runtime, appId);
    this.draft = new AppDraft(this);
    this.live = new LiveApp(this);
    this.naming = new AppNaming(this);
    this.domain = new AppDomain(this);
  }

  init() {
    this.data.init();
    this.preview.init();
    this.releases.init();
    this.draft.init();
    this.live.init();
    this.domain.init();
  }

  close() {
    this.domain.close();
    this.live.close();
    this.draft.close();
    this.releases.close();
    this.preview.close();
    this.data.close();
  }

  /** It stands for an app, for who develops this program. */
  get isSample(): boolean {
    return false;
  }

  get name(): string {
    return this.data.name ?? t`App`;
  }

  /** What the catalogue says of it, once it is published or installed. */
  get catalogEntry(): AppCatalogEntry | null {
    return catalogOf(this.runtime).viewByCatalogId(textOf(this.data.driveRow?.app_id) ?? null);
  }

  /** Others have built it, and the space only uses it. */
  get isFromCatalog(): boolean {
    return this.data.driveRow?.app_managed === 1;
  }

  /** What its user has typed in "Manage" and not saved. */
  get typedTexts(): UnsentEntries<{ text: string }> | null {
    const { session, unsent } = this.runtime;
    return unsent.entriesOf(`${session.user?.id}`, "apps");
  }

  /** An app has nothing to run before its first commit. */
  get hasContent(): boolean {
    return this.data.hasGitRepo || this.data.commitHash !== null;
  }

  /** Whether the app has a page at all. */
  get canPreview(): boolean {
    const { data, details } = this;
    return details.hasUiComponent && !data.repoMissing;
  }

  /** Until its configuration is read, an app counts as one with a page. */
  get isWithoutPage(): boolean {
    const { data, details, issue } = this;
    if (issue?.kind === "simple" && issue.isAboutConfig) return true;
    return data.config !== null && !details.hasUiComponent;
  }

  @computed get issue(): PreviewIssue | null {
    return appIssue(this);
  }

  get phase(): PreviewPhase {
    return previewPhase(this);
  }

  get missingPageReason(): string | null {
    return missingPageReason(this);
  }

  get toolbarStatus(): PreviewToolbarStatus {
    return previewToolbarStatus(this);
  }

  get intentControl(): PreviewIntentControl | null {
    return previewIntentControl(this);
  }

  /** Does what the user has asked for. A sample only tells of it, by the label. */
  carryOut(_label: string, work: () => Promise<void>): Promise<void> {
    return work();
  }

  /** What its users get, signed in as whoever opens it here. */
  openPublished(label: string, address: string) {
    const { navigation } = this.runtime.panes;
    const open = async () => {
      // Without a token it opens all the same, and asks for a code.
      const token = this.isFromCatalog ? null : await this.fetchEntrance().catch(() => null);
      const url = new URL(address);
      if (token) url.searchParams.set(entranceParam, token);
      await navigation.smartOpenUrl(url.href);
    };
    void this.carryOut(label, open).catch(() => {});
  }

  commands(tab: AppTab): PaletteAction[] {
    return this.isFromCatalog ? [] : appCommands(this, tab);
  }

  processCard(name: string): ProcessCard {
    const card = this.processCards.get(name) ?? this.createProcessCard(name);
    this.processCards.set(name, card);
    return card;
  }

  async cloneAndStart(): Promise<void> {
    if (await this.computer.clone()) await this.preview.restart();
  }

  async repairComputer(): Promise<void> {
    const { checkoutComputerId } = this.data;
    if (!checkoutComputerId) return;
    const { actions } = await this.runtime.computerSettings.openPanel();
    await actions.lifecycle.repairComputer(checkoutComputerId);
    await this.preview.restart();
  }

  openFile(filePath: string) {
    const { appId: containerId, runtime, spaceId } = this;
    const config = { type: "file", spaceId, containerId, filePath } as const;
    runtime.panes.navigation.openResource({ config });
  }

  /** For another browser, or another person of the space. */
  async copyPreviewUrl(): Promise<void> {
    await this.withPreviewUrl(async (url) => {
      await this.runtime.copyToClipboard(url, t`Copied preview URL`);
    });
  }

  async openPreviewInBrowser(): Promise<void> {
    await this.withPreviewUrl(async (url) => this.runtime.panes.navigation.openExternal(await url));
  }

  openPreviewLog() {
    const logSourceId = this.details.uiRow?.id;
    if (logSourceId) this.openLog({ logSourceId, follow: true });
  }

  openLog(log: Omit<AppLogsTabConfig, "type" | "appId" | "appName">) {
    const { appId, name: appName, runtime } = this;
    const config = { type: "app-logs", appId, appName, ...log } as const;
    runtime.panes.navigation.openResource({ config });
  }

  protected createProcessCard(name: string): ProcessCard {
    return new ProcessCard(this, name);
  }

  private async fetchEntrance(): Promise<string | undefined> {
    const { appId, runtime } = this;
    const request = runtime.api.rpc.post("/apps/:appId/entrance", { param: { appId } });
    return (await readJsonResponse<{ token?: string }>(request)).token;
  }

  private async withPreviewUrl(use: (url: Promise<string>) => Promise<void>): Promise<void> {
    try {
      await use(this.preview.access.freshUrl());
    } catch (error) {
      this.runtime.toast.error(failureText(error));
    }
  }
}
