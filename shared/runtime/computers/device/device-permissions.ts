import { action, observable } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import type { DesktopComputer } from "./desktop-computer.ts";

interface DesktopPermissions {
  accessibility: boolean;
  screenRecording: boolean;
}

/** As the daemon names them. */
export type DesktopPermission = "accessibility" | "screen";

const settingsMethods: Record<DesktopPermission, string> = {
  accessibility: "desktop.openAccessibilitySettings",
  screen: "desktop.openScreenRecordingSettings",
};

/** What the system of this device lets the agent do with its desktop. On macOS the user decides that. */
export class DevicePermissions {
  @observable accessor accessibility = false;
  @observable accessor screenRecording = false;

  constructor(
    private readonly runtime: AppRuntime,
    private readonly computer: DesktopComputer,
  ) {}

  /** The service offers the desktop only while the system allows both. */
  get isSynced(): boolean {
    return Boolean(this.row?.desktop_enabled) === this.areGranted;
  }

  isGranted(permission: DesktopPermission): boolean {
    return permission === "screen" ? this.screenRecording : this.accessibility;
  }

  /** What could not be asked stays as it was. */
  refresh(): Promise<void> {
    return this.read("desktop.checkPermissions");
  }

  /** Asks for it, or shows where it can be taken back. Never fails. */
  async open(permission: DesktopPermission): Promise<void> {
    if (this.isGranted(permission)) {
      await this.computer.line.call(settingsMethods[permission]).catch(() => {});
    } else {
      await this.read("desktop.requestPermissions", { target: permission });
    }
  }

  @action apply({ accessibility, screenRecording }: DesktopPermissions) {
    this.accessibility = accessibility;
    this.screenRecording = screenRecording;
    this.tellService().catch(() => {});
  }

  private async read(method: string, params = {}): Promise<void> {
    const { line } = this.computer;
    const answer = await line.call<DesktopPermissions | null>(method, params).catch(() => null);
    if (answer) this.apply(answer);
  }

  private async tellService(): Promise<void> {
    const { areGranted, row } = this;
    if (!row || this.isSynced) return;
    const { actions } = await this.runtime.computerSettings.openPanel();
    await actions.sessions.setDesktopAccess(row.id, areGranted);
  }

  private get areGranted(): boolean {
    return this.accessibility && this.screenRecording;
  }

  private get row() {
    const { currentComputerId } = this.computer;
    return this.runtime.computerSettings.computers.find(({ id }) => id === currentComputerId);
  }
}
