import { randomUUID } from "node:crypto";
import { firstFreeName } from "#shared/sync/free-name.ts";
import type { ServiceParts } from "../../parts.ts";
import { WorkQueue } from "../../work-queue.ts";

/** A real machine takes its time, and members shall see what goes on. */
const preparationMs = 2000;
const shutdownMs = 1000;

/** What is known of one before its program has reported. */
const capabilities = { canRunProcesses: true, git: { clone: true } };

type Parts = Pick<ServiceParts, "clock" | "computers" | "database" | "hostedComputers">;

/** The machines that members and their agents make for a space. Their rows tell each step. */
export class CloudComputers {
  /** What is asked of one computer happens one after the other. */
  private readonly work = new Map<string, WorkQueue>();

  constructor(private readonly parts: Parts) {}

  /** A service that was killed has left some of them in the middle of a step. */
  start(): void {
    const { computers, database, hostedComputers } = this.parts;
    const sql = "SELECT id, provider_phase FROM computers WHERE type = 'vorn-sandbox'";
    for (const { id, provider_phase } of database.all(sql)) {
      const computerId = String(id);
      if (!hostedComputers.has(computerId) || !computers.read(computerId)) continue;
      if (provider_phase === "preparing") this.prepare(computerId);
      else this.tell(computerId, hostedComputers.isOn(computerId) ? "idle" : "stopped");
    }
  }

  /** Answers its id at once, while it is still being prepared. */
  create(spaceId: string): string {
    const { computers, database, hostedComputers } = this.parts;
    const id = randomUUID();
    database.transaction(() => {
      hostedComputers.add(id);
      computers.write(id, {
        type: "vorn-sandbox",
        platform: process.platform,
        config: JSON.stringify(capabilities),
        connection_state: "offline",
        lifecycle_operation: "idle",
        provider_phase: "preparing",
      });
      const sql = "SELECT label FROM computer_space_memberships WHERE space_id = ?";
      const taken = new Set(database.all(sql, [spaceId]).map(({ label }) => label));
      const label = firstFreeName("Cloud computer", (name) => taken.has(name));
      computers.join(spaceId, id, label);
    });
    this.prepare(id);
    return id;
  }

  /** That of a space, which gets one if it has none. */
  ensure(spaceId: string): string {
    const sql = `SELECT computer_id FROM computer_space_memberships
      WHERE space_id = ? AND computer_id IN (SELECT id FROM hosted_computers WHERE id <> 'office')
      ORDER BY created_at LIMIT 1`;
    const [known] = this.parts.database.all(sql, [spaceId]);
    return known ? String(known.computer_id) : this.create(spaceId);
  }

  wake(computerId: string): Promise<void> {
    return this.queueOf(computerId).run(() => this.turnOn(computerId, "waking"));
  }

  stop(computerId: string): Promise<void> {
    return this.queueOf(computerId).run(async () => {
      this.tell(computerId, "stopping");
      await Promise.all([this.parts.hostedComputers.switchOff(computerId), this.pause(shutdownMs)]);
      this.tell(computerId, "stopped");
    });
  }

  /** Restarts its program. */
  repair(computerId: string): Promise<void> {
    return this.queueOf(computerId).run(async () => {
      this.tell(computerId, "repairing");
      await this.parts.hostedComputers.switchOff(computerId);
      await this.turnOn(computerId, "repairing");
    });
  }

  private prepare(computerId: string) {
    const { computers, hostedComputers } = this.parts;
    void this.queueOf(computerId).run(async () => {
      await this.pause(preparationMs);
      const told = await hostedComputers.switchOn(computerId).then(
        () => ({ provider_phase: "ready", provider_message: null }),
        ({ message }: Error) => ({ provider_phase: "failed", provider_message: message }),
      );
      computers.tell(computerId, told);
    });
  }

  private async turnOn(computerId: string, operation: "waking" | "repairing") {
    this.tell(computerId, operation);
    try {
      await this.parts.hostedComputers.switchOn(computerId);
      this.tell(computerId, "idle");
    } catch (error) {
      this.tell(computerId, "stopped", (error as Error).message);
      throw error;
    }
  }

  private tell(computerId: string, lifecycle_operation: string, error: string | null = null) {
    this.parts.computers.tell(computerId, {
      lifecycle_operation,
      lifecycle_operation_error: error,
    });
  }

  private queueOf(computerId: string): WorkQueue {
    const queue = this.work.get(computerId) ?? new WorkQueue();
    this.work.set(computerId, queue);
    return queue;
  }

  private pause(ms: number): Promise<void> {
    return new Promise((resolve) => void this.parts.clock.after(ms, resolve));
  }
}
