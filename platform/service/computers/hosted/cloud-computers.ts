import { randomUUID } from "node:crypto";
import type { ServiceParts } from "../../parts.ts";

/** A real machine takes its time, and members shall see what goes on. */
const preparationMs = 2000;

/** What is known of one before its program has reported. */
const capabilities = { canRunProcesses: true, git: { clone: true } };

type Parts = Pick<
  ServiceParts,
  "clock" | "computerLifecycle" | "computers" | "database" | "desktop" | "hostedComputers"
>;

/** The machines that members and their agents make for a space. */
export class CloudComputers {
  constructor(private readonly parts: Parts) {}

  /** A service that was killed has left some of them in the middle of a step. */
  start(): void {
    const { computerLifecycle, computers, database, desktop, hostedComputers } = this.parts;
    const sql = "SELECT id FROM hosted_computers WHERE id <> 'office'";
    for (const { id } of database.all(sql)) {
      const computerId = String(id);
      const row = computers.read(computerId);
      if (row) computers.write(computerId, { current_app_version: desktop?.version ?? null });
      if (row?.provider_phase === "preparing") this.prepare(computerId);
      else if (row && row.lifecycle_operation !== "unlinked") {
        computerLifecycle.tell(computerId, hostedComputers.isOn(computerId) ? "idle" : "stopped");
      }
    }
  }

  /** Answers its id at once, while it is still being prepared. */
  create(spaceId: string): string {
    const { computers, database, desktop, hostedComputers } = this.parts;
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
        current_app_version: desktop?.version ?? null,
      });
      computers.join(spaceId, id, "Cloud computer");
    });
    this.prepare(id);
    return id;
  }

  /** The computer of a space, which gets one if it has none. */
  ensure(spaceId: string): string {
    return this.find(spaceId) ?? this.create(spaceId);
  }

  /** The first one of a space. */
  find(spaceId: string): string | null {
    const sql = `SELECT computer_id FROM computer_space_memberships
      WHERE space_id = ? AND computer_id IN (SELECT id FROM hosted_computers WHERE id <> 'office')
      ORDER BY created_at LIMIT 1`;
    const [known] = this.parts.database.all(sql, [spaceId]);
    return known ? String(known.computer_id) : null;
  }

  private prepare(computerId: string) {
    const { clock, computerLifecycle, computers, hostedComputers } = this.parts;
    void computerLifecycle.run(computerId, async () => {
      await new Promise<void>((done) => void clock.pause(preparationMs, done));
      const told = await hostedComputers.switchOn(computerId).then(
        () => ({ provider_phase: "ready", provider_message: null }),
        ({ message }: Error) => ({ provider_phase: "failed", provider_message: message }),
      );
      computers.tell(computerId, told);
    });
  }
}
