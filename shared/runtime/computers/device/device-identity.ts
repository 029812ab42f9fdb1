import { compareStructural, when } from "mobx";
import { type ComputerMetadata, computerProtocolVersion } from "../../../types/computer-line.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { DesktopComputer } from "./desktop-computer.ts";

const retryMs = 1_000;

/** Learns from the daemon which computer this device is, however late that can be reached. */
export class DeviceIdentity {
  private isLoaded = false;
  private loading: Promise<void> | null = null;
  private closing = new AbortController();

  constructor(
    private readonly runtime: AppRuntime,
    private readonly computer: DesktopComputer,
  ) {}

  close() {
    this.closing.abort();
    this.closing = new AbortController();
    this.loading = null;
  }

  /** Waits for the daemon. */
  load(): Promise<void> {
    this.loading ??= this.loadOnce();
    return this.loading;
  }

  /** The daemon has started anew, or has become another computer. */
  async refresh(): Promise<void> {
    if (this.isLoaded) await this.readAll().catch(() => {});
  }

  noteMetadata({ protocolVersion, ...metadata }: ComputerMetadata & { protocolVersion?: number }) {
    if (protocolVersion !== undefined && protocolVersion !== computerProtocolVersion) {
      console.error(
        `[daemon] protocol mismatch: daemon=${protocolVersion}, renderer=${computerProtocolVersion}. The daemon binary is stale — restart the app to trigger a re-upgrade.`,
      );
    }
    this.adopt(metadata);
    if (metadata.computerId && !this.computer.hasMachineToken) void this.refresh();
  }

  private async loadOnce(): Promise<void> {
    const { computer } = this;
    const { signal } = this.closing;
    while (!signal.aborted) {
      const status = await window.tovane?.daemon?.getStatus().catch(() => null);
      if (status?.bootstrapError) computer.noteBootstrapError(status.bootstrapError);
      if (status?.connected) computer.setDaemonStatus(true);
      if (status?.snapshot) this.runtime.currentDeviceState.applySnapshot(status.snapshot);
      await when(() => computer.localControlAvailable, { signal }).catch(() => {});
      try {
        await this.readAll();
        this.isLoaded = true;
        return;
      } catch {
        await new Promise((resolve) => setTimeout(resolve, retryMs));
      }
    }
  }

  private async readAll(): Promise<void> {
    const { line, link } = this.computer;
    await link.check();
    const metadata = await line.call<ComputerMetadata | null>("computer.getMetadata");
    if (metadata) this.adopt(metadata);
  }

  private adopt(metadata: ComputerMetadata) {
    const { accounts } = this.runtime;
    const { computer } = this;
    computer.setMetadata(metadata);
    const { computerId } = metadata;
    if (computerId !== computer.deviceComputerId) return;
    const knownSpaces = accounts.getComputerSpaces(computerId);
    const known = new Map(knownSpaces.map((space) => [space.id, space]));
    const spaces = metadata.spaces.map((space) => ({
      identifier: "",
      createdAt: 0,
      updatedAt: 0,
      ...known.get(space.id),
      ...space,
    }));
    computer.syncComputerSpaces(spaces);
    // Each write of one window has all others read the accounts anew.
    if (compareStructural(spaces, knownSpaces)) return;
    accounts.updateComputerSpaces(computerId, spaces).catch(() => {});
  }
}
