import { t } from "@lingui/core/macro";
import type { ShellBridge } from "../../../types/shell-bridge.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { readBody } from "../../ground/api/responses.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import type { DesktopComputer } from "./desktop-computer.ts";

const retryMs = 5_000;
const heartbeatMs = 60_000;
/** The page's line to the space waits for the registration. */
const requestMs = 15_000;

/** Another try would have the same outcome. */
const identityMismatch = "identity-mismatch";

/** Makes this device a computer of the open space, and tells the service once a minute that it still is. */
export class DeviceRegistration {
  /** The user wants the device to be in this space, from which it was removed. */
  private addedSpaceId: string | null = null;
  /** Why the last try has failed. */
  lastError: string | null = null;

  private requestedSpaceId: string | null = null;
  private pendingSpaceId: string | null = null;
  private runningSpaceId: string | null = null;
  private running: Promise<void> | null = null;
  /** Ends the wait for the next try: for its time, or for the network. */
  private cancelRetry: Disposer | null = null;
  /** The space of the last success. */
  private heartbeatSpaceId: string | null = null;
  private heartbeat: ReturnType<typeof setInterval> | undefined;

  constructor(
    private readonly runtime: AppRuntime,
    private readonly computer: DesktopComputer,
  ) {}

  close() {
    this.requestedSpaceId = null;
    this.pendingSpaceId = null;
    this.stopWaiting();
    clearInterval(this.heartbeat);
    this.heartbeat = undefined;
  }

  add(spaceId: string): Promise<void> {
    this.addedSpaceId = spaceId;
    return this.register(spaceId);
  }

  /** While one space is registered, only the latest of the others waits. Settles when all is done. */
  register(spaceId: string): Promise<void> {
    this.requestedSpaceId = spaceId;
    this.pendingSpaceId = spaceId === this.runningSpaceId ? null : spaceId;
    this.running ??= this.registerPending();
    return this.running;
  }

  private async registerPending(): Promise<void> {
    while (this.pendingSpaceId) {
      const spaceId = this.pendingSpaceId;
      this.pendingSpaceId = null;
      this.runningSpaceId = spaceId;
      const error = await this.tryOnce(spaceId);
      this.noteOutcome(error);
      if (!error) this.startHeartbeat(spaceId);
      else if (error !== identityMismatch) this.retryLater();
    }
    this.runningSpaceId = null;
    this.running = null;
  }

  /** Answers what has failed. */
  private async tryOnce(spaceId: string): Promise<string | null> {
    const { api, auth, daemonLaunched, mux, session, utils } = this.runtime;
    const { computer } = this;
    try {
      if (!utils.isOnline()) return "offline";
      const managedId = daemonLaunched ? await computer.resolveManagedComputerId() : null;
      if (daemonLaunched && !managedId) return "awaiting-daemon-identity";
      if (managedId) computer.setCurrentComputerId(managedId);
      const device = await readDevice(window.tovane);
      if (!device) return "missing-device-info";

      const userId = session.user?.id;
      const permission = await auth.requireAuth();
      if (!permission.ok) return `auth:${permission.reason}`;
      const { deviceId, machineToken: storedToken, ...description } = device;
      const response = await api.rpc.post(
        "/spaces/:spaceId/computers/register",
        {
          param: { spaceId },
          json: {
            ...description,
            // The daemon's own id leads to the computer that it is.
            deviceId: daemonLaunched ? undefined : deviceId,
            computerId: computer.deviceComputerId ?? undefined,
            // Without it a device would be one computer for each of its users, of which one alone can be online.
            machineToken: computer.machineToken ?? storedToken ?? undefined,
            isAdded: this.addedSpaceId === spaceId || undefined,
          },
        },
        { signal: AbortSignal.timeout(requestMs) },
      );
      if (!response.ok) return `http:${response.status}`;
      if (this.addedSpaceId === spaceId) this.addedSpaceId = null;
      const { id, machineToken, isRemoved } = await readBody(response);
      // Whoever has logged out meanwhile may have had the device forgotten too.
      if (session.user?.id !== userId) return "auth:unauthenticated";
      // A device that was disconnected has none.
      computer.keepMachineToken(typeof machineToken === "string" ? machineToken : null);
      if (typeof id !== "string" || !id) return "missing-computer-id";
      mux.setComputerId(id);
      if (managedId && id !== managedId) return identityMismatch;
      computer.onRegistered(id);
      if (spaceId === this.requestedSpaceId) computer.noteRemoved(isRemoved === true);
      return null;
    } catch (error) {
      return error instanceof Error ? `throw:${error.message}` : "throw";
    }
  }

  private noteOutcome(error: string | null) {
    if (error && error !== this.lastError) {
      this.runtime.logger.warn("computer", "This device could not join its space", { error });
    }
    this.lastError = error;
    if (!error) this.stopWaiting();
  }

  // ---- another try

  private retryLater() {
    if (this.cancelRetry) return;
    const { addNetworkListener, utils } = this.runtime;
    const retry = () => {
      this.stopWaiting();
      if (this.requestedSpaceId && this.hasOpenSpace) void this.register(this.requestedSpaceId);
    };
    if (!utils.isOnline() && addNetworkListener) {
      this.cancelRetry = this.runtime.addNetworkListener?.(() => {}, retry) ?? null;
      return;
    }
    const timer = setTimeout(retry, retryMs);
    this.cancelRetry = () => clearTimeout(timer);
  }

  private stopWaiting() {
    this.cancelRetry?.();
    this.cancelRetry = null;
  }

  private get hasOpenSpace(): boolean {
    return this.runtime.space.currentSpaceId !== null;
  }

  // ---- the heartbeat

  private startHeartbeat(spaceId: string) {
    this.heartbeatSpaceId = spaceId;
    this.heartbeat ??= setInterval(() => this.beat(), heartbeatMs);
  }

  /** Only repeats what has worked. The space that is asked for, and its next try, are no concern of it. */
  private beat() {
    const spaceId = this.heartbeatSpaceId;
    if (!spaceId || this.running || !this.hasOpenSpace || !this.runtime.utils.isOnline()) return;
    this.running = this.tryOnce(spaceId).then(() => this.registerPending());
  }
}

/** Null where the shell knows of no device. */
async function readDevice({ device, platform = "darwin" }: ShellBridge = {}) {
  if (!device) return null;
  const [deviceId, name, machineToken] = await Promise.all([
    device.getId(),
    device.getName(),
    device.getMachineToken(),
  ]);
  return deviceId ? { deviceId, label: name || t`My Computer`, platform, machineToken } : null;
}
