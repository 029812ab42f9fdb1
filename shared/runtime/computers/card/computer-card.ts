import { t } from "@lingui/core/macro";
import { compareStructural, computed } from "mobx";
import { textOf } from "../../../json.ts";
import { isMacPlatform } from "../../ground/shortcuts/mac-platform.ts";
import { ComputerBrowsers } from "../browsers/computer-browsers.ts";
import {
  type ComputerCapabilities,
  type ComputerHealth,
  parseComputerCapabilities,
} from "../computer-capabilities.ts";
import { displayStateLabel } from "../computer-state-label.ts";
import {
  type ComputerDisplayState,
  canWakeComputer,
  lifecycleCapabilitiesFor,
} from "../computer-states.ts";
import type { ListedComputer } from "../list/listed-computer.ts";
import type { ComputerPanel } from "../panel/computer-panel.ts";
import type { SetupRow } from "../setup/setup-row.ts";
import {
  buildAppLifecycleSetupRow,
  buildComputerSetupRows,
  setupVisibility,
} from "../setup/setup-rows.ts";
import { ComputerAppPreviewRows } from "./app-preview-rows.ts";
import { type CardAction, cardMenuActionsOf, lifecycleActionOf } from "./card-actions.ts";
import { ComputerDesktopRows } from "./desktop-rows.ts";
import { type GateView, gateViewOf } from "./gate-view.ts";
import { computerAddedSubtitle, computerKindDescription } from "./kind-info.ts";
import { lifecycleErrorDetail, lifecycleErrorTitle } from "./lifecycle-errors.ts";
import { computerStatusColor } from "./status-texts.ts";
import { ComputerTerminalRows } from "./terminal-rows.ts";

export type CardSection =
  | "terminals"
  | "browsers"
  | "desktop"
  /** What a Mac has its user allow. */
  | "users"
  | "snapshots"
  | "apps"
  | "setup"
  /** The computer has a desktop, and no browser yet. */
  | "browsersPlaceholder"
  | "browsersAny";

/**
 * All that a page shows of one computer, and the same object for as long as that is one of the space. Each value is
 * computed by itself: a view hears of what it reads, and not of each sign of life in the computer's row.
 */
export class ComputerCard {
  readonly terminal: ComputerTerminalRows;
  readonly browser: ComputerBrowsers;
  readonly desktop: ComputerDesktopRows;
  readonly apps: ComputerAppPreviewRows;

  constructor(
    readonly listed: ListedComputer,
    readonly panel: ComputerPanel,
  ) {
    this.terminal = new ComputerTerminalRows(this);
    this.browser = new ComputerBrowsers(panel, listed.id);
    this.desktop = new ComputerDesktopRows(this);
    this.apps = new ComputerAppPreviewRows(this);
  }

  get id(): string {
    return this.listed.id;
  }

  /** Empty for a computer that nobody has named. */
  get label(): string {
    return this.listed.info?.label ?? "";
  }

  get type(): string | null {
    return this.listed.info?.type ?? null;
  }

  get platform(): string | null {
    return this.listed.info?.platform ?? null;
  }

  get isDevice(): boolean {
    return this.type === "device";
  }

  /** A command has made the machine a computer of this space. Its program ends with that, and all that runs there. */
  get isLinked(): boolean {
    return this.isDevice && this.text("provider_phase") !== null;
  }

  get isCurrentDevice(): boolean {
    return this.listed.isCurrentDevice;
  }

  @computed get osUsername(): string | null {
    return this.text("os_username");
  }

  /** Null while the computer has reported nothing. */
  @computed({ equals: compareStructural }) get config(): ComputerCapabilities | null {
    return parseComputerCapabilities(this.configText);
  }

  // How it stands.

  get displayState(): ComputerDisplayState {
    return this.listed.displayState;
  }

  get isOnline(): boolean {
    return this.displayState === "online";
  }

  get isUnlinked(): boolean {
    return this.displayState === "unlinked";
  }

  /** Why it could not be woken, or what it needs. */
  @computed get lifecycleError(): string | null {
    const { computerSettings } = this.panel.runtime;
    return textOf(computerSettings.newest(this.id, "lifecycle_operation_error")) || null;
  }

  get health(): ComputerHealth | undefined {
    return this.config?.health;
  }

  get isUnhealthy(): boolean {
    return this.health?.status === "unhealthy";
  }

  get needsDiskCleanup(): boolean {
    return this.health?.reason === "low_disk";
  }

  get hasAuthFailure(): boolean {
    return this.health?.reason === "auth_failed";
  }

  get statusColor(): string {
    return computerStatusColor(this.displayState, this.isUnhealthy);
  }

  get statusLabel(): string {
    if (this.needsDiskCleanup) return t`Disk space low`;
    if (this.hasAuthFailure) return t`Authentication failed`;
    if (this.isUnhealthy) return t`Needs repair`;
    if (this.lifecycleError) return lifecycleErrorTitle(this.lifecycleError);
    return displayStateLabel(this.displayState, this.type);
  }

  get statusDetail(): string {
    if (this.isUnhealthy) return this.health?.message || this.statusLabel;
    return this.lifecycleError ? lifecycleErrorDetail(this.lifecycleError) : this.statusLabel;
  }

  get description(): string {
    if (!this.isUnlinked) return computerKindDescription(this.type);
    return this.hasPendingLink ? t`Pending link` : t`This computer is unlinked`;
  }

  get subtitleDetail(): string {
    return computerAddedSubtitle(this.type, this.platform, this.addedAt ?? Date.now());
  }

  @computed({ equals: compareStructural }) get gateView(): GateView {
    return gateViewOf(this.listed.computer);
  }

  get isProvisioned(): boolean {
    return this.gateView.kind === "ready";
  }

  // What can be done with it.

  get canWake(): boolean {
    return canWakeComputer(this.type);
  }

  get canStop(): boolean {
    return lifecycleCapabilitiesFor(this.type).canStop;
  }

  get showLifecycle(): boolean {
    return this.isProvisioned && !this.isUnlinked && (this.canWake || this.canStop);
  }

  get lifecycleAction(): CardAction | null {
    return lifecycleActionOf(this);
  }

  get cardMenuActions(): readonly CardAction[] {
    return cardMenuActionsOf(this);
  }

  // What of it is shown below.

  /** What runs there can be told and changed now. An update is shown there too, and takes nothing away. */
  @computed get canShowLowerSections(): boolean {
    const { localControlAvailable } = this.panel.runtime.computer;
    const isConnected = this.isOnline || this.displayState === "updating";
    const isReached = isConnected || (this.isCurrentDevice && localControlAvailable);
    return this.isProvisioned && isReached;
  }

  showSection(section: CardSection): boolean {
    const { config } = this;
    if (section === "browsersPlaceholder") {
      return !config?.browsers.show && this.desktop.isAvailable;
    }
    if (section === "browsersAny") {
      return this.showSection("browsers") || this.showSection("browsersPlaceholder");
    }
    if (this.isUnlinked || !this.canShowLowerSections) return false;
    if (section === "users") return this.isCurrentDevice && isMacPlatform();
    if (section === "apps") return this.apps.groups.length > 0;
    if (section === "setup") return this.shouldShowSetupRows;
    return section === "desktop" ? this.desktop.isAvailable : config?.[section].show === true;
  }

  get hasActivitySections(): boolean {
    const sections = ["terminals", "browsersAny", "desktop", "snapshots", "apps"] as const;
    const canShow = !this.isUnlinked && this.canShowLowerSections;
    return canShow && sections.some((section) => this.showSection(section));
  }

  /** What the computer needs, or offers, for the agent to work on it. Also of one that can't be reached. */
  @computed({ equals: compareStructural }) get setupRows(): readonly SetupRow[] {
    const { id, isCurrentDevice, panel } = this;
    const { computer } = this.listed;
    const { currentDeviceState } = panel.runtime;
    if (!computer) return [];
    const record = panel.recordOf(id);
    const rows = buildComputerSetupRows(computer, {
      installing: record.isInstalling,
      isLocalDevice: isCurrentDevice,
      setupError: record.setupError,
      pendingUpdateAction: record.updateRequest,
      updateStateOverride: record.updateState,
      fileTrackingStatus: record.fileTrackingStatus,
      fileTrackingLoading: record.isFileTrackingLoading,
      liveSetup: isCurrentDevice ? currentDeviceState.setup : null,
      liveSetupWaiting: isCurrentDevice && !currentDeviceState.hasSnapshot,
    });
    const { appLifecycle } = panel;
    const app = buildAppLifecycleSetupRow(
      appLifecycle.stateFor(id),
      appLifecycle.rowActionsFor(id),
    );
    return app ? [...rows, app] : rows;
  }

  @computed get shouldShowSetupRows(): boolean {
    return this.needsSetup || this.panel.appLifecycle.canControl(this.id);
  }

  /** This device has not told yet what runs on it. */
  @computed get loadingLiveState(): boolean {
    const { computer, currentDeviceState } = this.panel.runtime;
    return this.isCurrentDevice && computer.localControlAvailable && currentDeviceState.isWaiting;
  }

  /** What stands in the place of its browsers; null when they can be shown. */
  get browserStateRow(): { kind: "loading" | "placeholder"; label: string } | null {
    if (this.loadingLiveState && this.showSection("browsersAny")) {
      return { kind: "loading", label: t`Loading live browser state…` };
    }
    if (!this.showSection("browsersPlaceholder")) return null;
    return { kind: "placeholder", label: t`Start a live session to use browsers` };
  }

  @computed private get configText(): string | null {
    return this.text("config");
  }

  @computed private get needsSetup(): boolean {
    const { computer } = this.listed;
    return computer !== undefined && setupVisibility(computer).showSection;
  }

  @computed private get hasPendingLink(): boolean {
    return Boolean(this.text("linking_token"));
  }

  /** Null for this device until its row has come. */
  @computed private get addedAt(): number | null {
    return Number(this.listed.computer?.created_at) || null;
  }

  private text(column: string): string | null {
    return textOf(this.listed.computer?.[column]) || null;
  }
}
