import { APP_ENV, APP_VERSION } from "../../../build-settings/build-settings.ts";
import { toError } from "../../../to-error.ts";
import type { ServerLinkState } from "../../../types/computer-line.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { codeOf, expectOkResponse } from "../../ground/api/responses.ts";
import type { DesktopComputer } from "./desktop-computer.ts";

type Trigger =
  | "server-link-unusable"
  | "local-daemon-unreachable"
  | "credential-push-failed"
  | "daemon-bootstrap-failed";

interface Details {
  serverLinkState?: ServerLinkState;
  /** What the daemon has said of its line. */
  statusEvent?: object;
  localRpcError?: string;
}

/** One fault may tell of itself many times. */
const quietMs = 60_000;
const stateMs = 5_000;

/** Tells the service why this device can't be reached, since nobody else can. */
export class LinkDiagnostics {
  /** When each fault of a computer was last told. */
  private readonly toldAt = new Map<string, number>();

  constructor(
    private readonly runtime: AppRuntime,
    private readonly computer: DesktopComputer,
  ) {}

  async report(trigger: Trigger, details: Details = {}): Promise<void> {
    const { api, space } = this.runtime;
    const spaceId = space.currentSpaceId;
    const computerId = this.computer.deviceComputerId;
    if (!spaceId || !computerId) return;
    const key = `${trigger}:${computerId}`;
    const observedAt = Date.now();
    if (observedAt - (this.toldAt.get(key) ?? 0) < quietMs) return;
    this.toldAt.set(key, observedAt);

    const { statusEvent = null, ...local } = details;
    const daemon = await this.describeDaemon(local);
    const payload = { app: this.describePage(), daemon, statusEvent };
    const answer = api.rpc.post("/spaces/:spaceId/computers/:computerId/diagnostics", {
      param: { spaceId, computerId },
      json: { trigger, observedAt, payload },
    });
    // The next occurrence is told then.
    await expectOkResponse(answer).catch(() => this.toldAt.delete(key));
  }

  private async describeDaemon({ serverLinkState = null, localRpcError = null }: LocalFindings) {
    const { daemonMetadata: metadata, desktopConnectedToLocalDaemon: isUp, line } = this.computer;
    const found = { localRpcReachable: isUp || serverLinkState !== null, localRpcError };
    if (serverLinkState || !isUp) return { ...found, serverLinkState, metadata };
    try {
      const state = await line.call("computer.getServerLinkState", {}, stateMs);
      return { ...found, serverLinkState: state, metadata };
    } catch (error) {
      const localRpcError = codeOf(error) ?? toError(error).message;
      return { localRpcReachable: false, localRpcError, serverLinkState, metadata };
    }
  }

  private describePage() {
    const { computer } = this;
    const { baseUrl: apiBaseUrl, wsBaseUrl } = this.runtime.api;
    return {
      currentComputerId: computer.currentComputerId,
      status: computer.status,
      consecutiveFailures: computer.consecutiveFailures,
      desktopConnectedToLocalDaemon: computer.desktopConnectedToLocalDaemon,
      hasMachineToken: computer.hasMachineToken,
      apiBaseUrl,
      wsBaseUrl,
      tovaneEnv: APP_ENV,
      appVersion: APP_VERSION,
      platform: navigator.platform || "unknown",
      userAgent: navigator.userAgent || "unknown",
      credentialPush: computer.link.lastPush,
    };
  }
}

type LocalFindings = {
  serverLinkState?: ServerLinkState | null;
  localRpcError?: string | null;
};
