import { t } from "@lingui/core/macro";
import { runInAction } from "mobx";
import type { SqlRow } from "../../../../sync/engine.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { readJsonResponse } from "../../../ground/api/responses.ts";
import type { ComputerPanel } from "../computer-panel.ts";
import type { ComputerStats } from "../computer-record.ts";
import { errorMessage, friendlySetupError } from "../friendly-errors.ts";

const computerRoute = "/spaces/:spaceId/computers/:computerId";
export const statsLifetimeMs = 10_000;

/** Has a computer made ready for the agent to work on. */
export class SetupActions {
  private readonly beingInstalled = new Set<string>();

  constructor(
    private readonly runtime: AppRuntime,
    private readonly panel: ComputerPanel,
  ) {}

  /** Has the desktop environment installed, which takes minutes: the computer's row and record tell how it goes. */
  triggerInstallDeps(computerId: string) {
    const record = this.panel.recordOf(computerId);
    const { space } = this.runtime;
    if (!space.currentSpaceId || record.isInstalling || this.beingInstalled.has(computerId)) return;
    this.beingInstalled.add(computerId);
    record.setSetupError(null);
    void this.installDeps(computerId).finally(() => this.beingInstalled.delete(computerId));
  }

  /** The password is handed on, and kept nowhere. False when it is wrong; fails when the computer can't be asked. */
  async configureAutoLogin(computerId: string, password: string): Promise<boolean> {
    const isDone = await this.call(computerId, "setup.configure-auto-login", { password });
    if (isDone) await this.updateRow(computerId, { auto_login: "configured" });
    return isDone;
  }

  /** Its row says so only once it is true: until then the computer still lets in whoever starts it. */
  async revokeAutoLogin(computerId: string): Promise<void> {
    const isDone = await this.call(computerId, "setup.revoke-auto-login").catch(() => false);
    if (isDone) await this.updateRow(computerId, { auto_login: "needs_password" });
    else this.runtime.toast.error(t`Connection error. Is the computer online?`);
  }

  async updateWorkspacePath(computerId: string, path: string): Promise<boolean> {
    return this.updateRow(computerId, { workspace_path: path }).then(
      () => true,
      () => false,
    );
  }

  /** Puts them into the computer's record, unless those there are fresh. */
  async loadStats(computerId: string): Promise<void> {
    const { api, space } = this.runtime;
    const spaceId = space.currentSpaceId;
    const record = this.panel.recordOf(computerId);
    const now = Date.now();
    if (!spaceId || now - record.statsAt < statsLifetimeMs) return;
    const param = { spaceId, computerId };
    try {
      const answer = api.rpc.get(`${computerRoute}/stats`, { param });
      const stats = await readJsonResponse<ComputerStats>(answer);
      runInAction(() => {
        record.stats = stats;
        record.statsAt = now;
      });
    } catch (error) {
      console.warn(
        "[computer-settings] fetchComputerStats failed",
        computerId,
        errorMessage(error),
      );
    }
  }

  private async installDeps(computerId: string): Promise<void> {
    const markStart = (time: number | null) =>
      this.updateRow(computerId, { dependencies_install_started_at: time }).catch(() => {});
    try {
      await markStart(Date.now());
      await this.call(computerId, "setup.install-deps");
    } catch (error) {
      const reason = friendlySetupError(errorMessage(error));
      this.panel.recordOf(computerId).setSetupError(reason);
      this.runtime.toast.error(t`Couldn't start install: ${reason}`);
      await markStart(null);
    }
  }

  /** Through the service also for this device, since it notes what has come of it. */
  private async call(computerId: string, method: string, params: object = {}): Promise<boolean> {
    const { api, space } = this.runtime;
    const spaceId = space.currentSpaceId;
    if (!spaceId) return false;
    const request = { param: { spaceId, computerId }, json: { method, params } };
    const answer = api.rpc.post(`${computerRoute}/rpc`, request);
    return (await readJsonResponse<{ success?: boolean }>(answer)).success === true;
  }

  private async updateRow(computerId: string, columns: SqlRow): Promise<void> {
    await this.runtime.db.update("computers", columns, "id = ?", [computerId]);
  }
}
