import { observable, runInAction } from "mobx";
import type { SqlRow } from "../../../sync/engine.ts";
import { toError } from "../../../to-error.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { GitApi, GitStatus } from "../../ground/api/git-api.ts";
import { isLoginRefused } from "./git-failures.ts";

const periodMs = 300_000;
/** A remote that keeps silent must not keep the others waiting. */
const longestCheckMs = 60_000;

/**
 * Has the service ask the remote of each mounted repository every five minutes. One after another, and in one page
 * of the browser at a time: all its pages share six connections, and a sent message must not wait for one.
 */
export class RemoteChecks {
  /** When the remotes that refuse the login have answered last. */
  private readonly refusals = observable.map<string, unknown>();
  private readonly timer: ReturnType<typeof setInterval>;
  private readonly closing = new AbortController();
  private isRunning = false;

  constructor(
    private readonly runtime: AppRuntime,
    private readonly api: Pick<GitApi, "gitStatus">,
    private readonly isBusy: (itemId: string) => boolean,
  ) {
    this.timer = setInterval(() => void this.checkAll(), periodMs);
    void this.checkAll();
  }

  close() {
    clearInterval(this.timer);
    this.closing.abort();
  }

  /** Until the remote answers anybody. */
  isRefused(itemId: string): boolean {
    return this.refusals.has(itemId) && this.refusals.get(itemId) === this.answeredAt(itemId);
  }

  /** Asks the remote of one repository. */
  async ask(spaceId: string, itemId: string, signal?: AbortSignal): Promise<GitStatus> {
    try {
      return await this.api.gitStatus(spaceId, itemId, { fetch: true, signal });
    } catch (error) {
      if (isLoginRefused(toError(error).message)) {
        runInAction(() => this.refusals.set(itemId, this.answeredAt(itemId)));
      }
      throw error;
    }
  }

  private async checkAll(): Promise<void> {
    if (this.isRunning) return;
    this.isRunning = true;
    const { locks } = globalThis.navigator ?? {};
    const { signal } = this.closing;
    const run = () => this.checkInTurn();
    // Only the end of the page ends the wait.
    await (locks ? locks.request("tovane-git-checks", { signal }, run) : run()).catch(() => {});
    this.isRunning = false;
  }

  private async checkInTurn(): Promise<void> {
    const asked = new Set<unknown>();
    // Looked for anew each time, since another page may have had it checked meanwhile.
    const next = () => this.dueRows.find(({ id }) => !asked.has(id));
    for (let row = next(); row && !this.closing.signal.aborted; row = next()) {
      asked.add(row.id);
      await this.check(String(row.id)).catch(() => {});
    }
  }

  private get dueRows(): readonly SqlRow[] {
    const since = Date.now() - periodMs;
    return this.runtime.drive.data.repositoryRows.filter(
      (row) => Number(row.git_checked_at ?? 0) <= since && !this.isBusy(String(row.id)),
    );
  }

  private async check(itemId: string): Promise<void> {
    const { space } = this.runtime;
    if (!space.currentSpaceId) return;
    const signal = AbortSignal.any([this.closing.signal, AbortSignal.timeout(longestCheckMs)]);
    await this.ask(space.currentSpaceId, itemId, signal);
  }

  private answeredAt(itemId: string): unknown {
    const { activeRawRows } = this.runtime.drive.data;
    return activeRawRows.find(({ id }) => id === itemId)?.git_checked_at;
  }
}
