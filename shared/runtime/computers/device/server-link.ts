import { toError } from "../../../to-error.ts";
import type { ServerLinkPhase, ServerLinkState } from "../../../types/computer-line.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { codeOf } from "../../ground/api/responses.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import type { DesktopComputer } from "./desktop-computer.ts";

const firstRetryMs = 2_000;
const maxRetryMs = 30_000;

/**
 * The daemon's own line to the service: gives it the credentials, and follows how it stands. The daemon keeps them,
 * so that the device is online before any page is.
 */
export class ServerLink {
  readonly lastPush = {
    lastAttemptAt: null as number | null,
    lastSucceededAt: null as number | null,
    lastError: null as string | null,
  };
  private pushedToken: string | null = null;
  private failedPushes = 0;
  private retryTimer: ReturnType<typeof setTimeout> | undefined;
  private stopFollowingUser: Disposer | null = null;

  constructor(
    private readonly runtime: AppRuntime,
    private readonly computer: DesktopComputer,
  ) {}

  close() {
    clearTimeout(this.retryTimer);
    this.followUser(false);
  }

  /** The service has told which computer this device is. */
  start(computerId: string) {
    const { currentComputerId, machineToken } = this.computer;
    const token = machineToken ?? this.runtime.auth.getAuthToken();
    const isPushed = computerId === currentComputerId && token === this.pushedToken;
    this.computer.setCurrentComputerId(computerId);
    this.followUser(!machineToken);
    if (!isPushed) void this.push();
  }

  /** Hands over the credentials. Does nothing while one of them is missing, or nobody is there to take them. */
  async push(): Promise<void> {
    const { computer, lastPush } = this;
    const { api, auth } = this.runtime;
    const { currentComputerId: computerId } = computer;
    const machineToken = computer.machineToken ?? undefined;
    const token = machineToken ?? auth.getAuthToken();
    const url = api.wsBaseUrl;
    if (!computerId || !token || !url || !computer.localControlAvailable) return;
    clearTimeout(this.retryTimer);
    lastPush.lastAttemptAt = Date.now();
    lastPush.lastError = null;
    computer.setStatus("connecting");
    try {
      const credentials = { url, computerId, token, machineToken };
      await computer.line.call("computer.setServerCredentials", credentials);
      this.failedPushes = 0;
      this.pushedToken = token;
      lastPush.lastSucceededAt = Date.now();
      await this.check().catch(() => {});
    } catch (error) {
      const localRpcError = codeOf(error) ?? toError(error).message;
      lastPush.lastError = localRpcError;
      computer.noteLinkFailure("failed");
      void computer.diagnostics.report("credential-push-failed", { localRpcError });
      const delayMs = Math.min(firstRetryMs * 2 ** this.failedPushes++, maxRetryMs);
      clearTimeout(this.retryTimer);
      this.retryTimer = setTimeout(() => void this.push(), delayMs);
    }
  }

  /** The daemon has dropped all that it was given, and may get the same token once more. */
  forgetPush() {
    this.pushedToken = null;
  }

  /** Asks the daemon how its line stands. */
  async check(): Promise<void> {
    const { computer } = this;
    const state = await computer.line.call<ServerLinkState>("computer.getServerLinkState");
    const { computerId = null, hasMachineToken, usable, socketPhase } = state;
    // In another window somebody else may work, whose computer this device is now.
    if (computer.currentComputerId && computerId !== computer.currentComputerId) return;
    computer.setCurrentComputerId(computerId);
    computer.setHasMachineToken(hasMachineToken);
    if (usable) return computer.setStatus("connected");
    computer.setStatus(socketPhase === "closed" ? "disconnected" : "connecting");
    if (socketPhase === "closed" && computerId) {
      void computer.diagnostics.report("server-link-unusable", { serverLinkState: state });
    }
  }

  /** The daemon tells of each change. */
  notePhase(phase: ServerLinkPhase, computerId?: string) {
    const { computer } = this;
    const { currentComputerId } = computer;
    if (computerId && currentComputerId && computerId !== currentComputerId) return;
    if (phase === "authenticated") return computer.setStatus("connected");
    const connecting = currentComputerId ? "connecting" : "disconnected";
    if (phase === "connecting") return computer.setStatus(connecting);
    computer.noteLinkFailure(phase === "auth-failed" ? "failed" : connecting);
    const statusEvent = { computerId, phase };
    void computer.diagnostics.report("server-link-unusable", { statusEvent });
  }

  /** The service has refused what the daemon has shown. The user's next token goes to it by itself. */
  noteRefusal() {
    if (this.stopFollowingUser) void this.runtime.auth.refreshToken();
  }

  /** A user's token lasts for minutes, so without a machine token the daemon needs each new one. */
  private followUser(isNeeded: boolean) {
    if (isNeeded) this.stopFollowingUser ??= this.runtime.auth.subscribe(() => void this.push());
    else this.stopFollowingUser?.();
    if (!isNeeded) this.stopFollowingUser = null;
  }
}
