import type { Row } from "#shared/sync/schema.ts";
import type { UpdateMethods } from "#shared/types/computer-line.ts";
import type { AppUpdateMethods, AppUpdateReport } from "#shared/types/updates.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal } from "../refusal.ts";
import type { ComputerLine } from "./computer-line.ts";
import { computerIsOffline } from "./refusals.ts";

/** Which of a computer's two programs. */
export const updateKinds = ["tovane", "daemon"] as const;

type UpdateKind = (typeof updateKinds)[number];

/** A part of what pages read, which is as good as the whole. */
interface UpdateState {
  kind: UpdateKind;
  phase: "idle" | "checking" | "up-to-date" | "available" | "downloading" | "downloaded" | "error";
  installedAppVersion?: string;
  availableVersion?: string;
  progressPercent?: number;
  error?: string;
  /** It restarts into the new version. */
  applying?: boolean;
}

/** A third of a download, of which each is told. */
const downloadStepMs = 1000;

/** While a shell runs the computer is asked so often whether it can restart. */
const shellCheckMs = 2000;

const restartPatienceMs = 20_000;

/** Longer than a desktop program takes to load and install a version, or to give up. */
const installPatienceMs = 660_000;

type AskedMethods = AppUpdateMethods & UpdateMethods;

type Parts = Pick<
  ServiceParts,
  "build" | "clock" | "computers" | "connectedComputers" | "database" | "hostedComputers"
>;

/**
 * Brings new daemons to computers, and tells in the row of each how that goes. A desktop program looks after itself: here
 * it is only asked, and tells when something has changed.
 */
export class ComputerUpdates {
  /** Updates of daemons that have begun, by their computers. */
  private readonly begun = new Map<string, UpdateState>();
  /** The computers that wait for the last shell to end, and for whoever looks in. */
  private readonly waiting = new Set<string>();

  constructor(private readonly parts: Parts) {}

  /** What had begun when the service ended begins anew. */
  start(): void {
    const { computers, database } = this.parts;
    const sql = "SELECT id FROM computers WHERE update_state IS NOT NULL";
    for (const { id } of database.all(sql)) computers.write(String(id), { update_state: null });
  }

  async check(computerId: string, kind: UpdateKind): Promise<UpdateState> {
    const begun = this.begun.get(computerId);
    if (kind === "tovane") {
      const state = await this.checkApp(computerId);
      return begun ? state : this.tell(computerId, state);
    }
    if (begun) return begun;
    await this.reach(computerId);
    if (!this.isOlder(computerId)) return this.tell(computerId, { kind, phase: "up-to-date" });
    const availableVersion = String(this.parts.build);
    return this.tell(computerId, { kind, phase: "available", availableVersion });
  }

  /** Takes the next step to the newest version: loads it, or restarts the computer's program into it. */
  async ensureLatest(computerId: string, kind: UpdateKind): Promise<UpdateState> {
    const state = await this.check(computerId, kind);
    if (state.phase === "available") return this.load(computerId, state);
    if (state.phase !== "downloaded" || state.applying) return state;
    const restart = () =>
      kind === "tovane" ? this.installApp(computerId) : this.beginRestart(computerId, state);
    if (await this.canRestart(computerId)) return restart() ?? state;
    if (!this.waiting.has(computerId)) this.restartLater(computerId, restart);
    return state;
  }

  /** What the desktop program of a device says by itself. The row has room for one state. */
  noteApp(computerId: string, report: AppUpdateReport): void {
    if (!this.begun.has(computerId)) this.tell(computerId, stateOfApp(report));
  }

  /** A program that a restart did not make newer belongs to another checkout, and stays as it is. */
  private isOlder(computerId: string): boolean {
    const { build = 0, computers, database } = this.parts;
    const sql = "SELECT build FROM computer_updates WHERE computer_id = ?";
    const triedFor = Number(database.all(sql, [computerId])[0]?.build ?? 0);
    // Once the versions were such as 1.1.0.
    const installed = Number(computers.read(computerId)?.current_daemon_version) || 0;
    return Math.max(installed, triedFor) < build;
  }

  private async checkApp(computerId: string): Promise<UpdateState> {
    const kind = "tovane";
    // The version of a computer here is the one that this service was started with.
    if (this.parts.hostedComputers.has(computerId)) return { kind, phase: "up-to-date" };
    try {
      const checked = await this.ask(computerId, "app.checkForUpdates");
      if (checked.status === "update_unavailable") return { kind, phase: "up-to-date" };
      if (!checked.ok) return { kind, phase: "error", error: checked.reason };
      return stateOfApp(await this.ask(computerId, "app.updateState"));
    } catch (error) {
      if (error instanceof Refusal) throw error;
      return { kind, phase: "error", error: (error as Error).message };
    }
  }

  private installApp(computerId: string) {
    void this.ask(computerId, "app.ensureLatestVersion", installPatienceMs).then(
      ({ ok, reason, version }) => {
        const kind = "tovane";
        if (!ok) this.tell(computerId, { kind, phase: "error", error: reason });
        else if (version) {
          const applying = {
            phase: "downloaded",
            availableVersion: version,
            applying: true,
          } as const;
          this.tell(computerId, { kind, ...applying });
        }
      },
      // It has ended for the new version, which tells by itself how it stands.
      () => {},
    );
  }

  private load(computerId: string, state: UpdateState, progressPercent = 0): UpdateState {
    this.parts.clock.after(downloadStepMs, () => {
      if (progressPercent < 60) this.load(computerId, state, progressPercent + 33);
      else this.begin(computerId, { ...state, phase: "downloaded" });
    });
    return this.begin(computerId, { ...state, phase: "downloading", progressPercent });
  }

  private restartLater(computerId: string, restart: () => void) {
    this.waiting.add(computerId);
    this.parts.clock.after(shellCheckMs, async () => {
      const canRestart = await this.canRestart(computerId).catch(() => null);
      if (canRestart === false) return this.restartLater(computerId, restart);
      this.waiting.delete(computerId);
      if (canRestart) restart();
    });
  }

  private beginRestart(computerId: string, state: UpdateState): UpdateState {
    void this.restart(computerId).then((outcome) => {
      this.begun.delete(computerId);
      this.tell(computerId, { kind: state.kind, ...outcome }, { lifecycle_operation: "idle" });
    });
    const applying = { ...state, applying: true };
    return this.begin(computerId, applying, { lifecycle_operation: "updating" });
  }

  private async restart(computerId: string): Promise<Pick<UpdateState, "phase" | "error">> {
    const { build = 0, connectedComputers, database } = this.parts;
    try {
      await this.ask(computerId, "daemon.updateApply");
      database.run("REPLACE INTO computer_updates VALUES (?, ?)", [computerId, build]);
      connectedComputers.hangUp(computerId);
      const line = await connectedComputers.waitFor(computerId, restartPatienceMs);
      if (line) return { phase: "up-to-date" };
      throw new Error("The computer has not come back.");
    } catch (error) {
      return { phase: "error", error: (error as Error).message };
    }
  }

  private async canRestart(computerId: string): Promise<boolean> {
    return (await this.ask(computerId, "daemon.canRestartNow")).ok;
  }

  private async ask<Name extends keyof AskedMethods>(
    computerId: string,
    method: Name,
    timeoutMs?: number,
  ): Promise<AskedMethods[Name]["result"]> {
    return (await this.reach(computerId)).call(method, {}, { timeoutMs });
  }

  private async reach(computerId: string): Promise<ComputerLine> {
    const line = await this.parts.hostedComputers.reach(computerId);
    if (!line) throw new Refusal(503, computerIsOffline);
    return line;
  }

  private begin(computerId: string, state: UpdateState, more?: Partial<Row<"computers">>) {
    this.begun.set(computerId, state);
    return this.tell(computerId, state, more);
  }

  /** Pages tell by the time which of two states is newer. */
  private tell(computerId: string, state: UpdateState, more: Partial<Row<"computers">> = {}) {
    const told = { ...state, lastChangedAt: this.parts.clock.now() };
    this.parts.computers.tell(computerId, { update_state: JSON.stringify(told), ...more });
    return told;
  }
}

const appPhases = {
  idle: "idle",
  checking: "checking",
  available: "downloading",
  "not-available": "up-to-date",
  downloaded: "downloaded",
  "restart-pending": "downloaded",
  restarting: "downloaded",
  error: "error",
} as const;

/** The program loads by itself what it finds. */
function stateOfApp(report: AppUpdateReport): UpdateState {
  const { appVersion, pendingUpdate, reason, status, version } = report;
  return {
    kind: "tovane",
    phase: appPhases[status],
    ...(appVersion && { installedAppVersion: appVersion }),
    ...(pendingUpdate && version && { availableVersion: version }),
    ...(status === "error" && reason && { error: reason }),
    ...(status === "restarting" && { applying: true }),
  };
}
