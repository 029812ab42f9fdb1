import { computerRefused } from "#shared/types/computer-line.ts";
import type { ServiceParts } from "../parts.ts";

type Parts = Pick<
  ServiceParts,
  | "clock"
  | "computerLifecycle"
  | "computers"
  | "connectedComputers"
  | "database"
  | "hostedComputers"
  | "machineTokens"
  | "rows"
>;

/** The computers that were made for a space, and are in none any more. */
const left = `
  SELECT id FROM hosted_computers WHERE id <> 'office'
  UNION SELECT computer_id FROM install_tokens
  EXCEPT SELECT computer_id FROM computer_space_memberships
    JOIN spaces ON spaces.id = space_id WHERE deleted_at IS NULL`;

/** Ends the computers that nobody can reach any more, with all that is on their disks. A user's own device stays. */
export class LeftComputers {
  constructor(private readonly parts: Parts) {
    parts.rows.onCommitted(
      (write) => {
        const { table, after } = write ?? {};
        if (table === "computer_space_memberships") return !after;
        return table === "spaces" && Boolean(after?.deleted_at);
      },
      () => this.removeAll(),
    );
  }

  /** Also at the start: a service that was killed may have left a disk behind. */
  removeAll(): void {
    for (const { id } of this.parts.database.all(left)) this.remove(String(id));
  }

  private remove(computerId: string) {
    const { clock, computerLifecycle, computers, connectedComputers } = this.parts;
    const { database, hostedComputers, machineTokens } = this.parts;
    database.transaction(() => {
      machineTokens.revoke(computerId);
      for (const table of ["install_tokens", "opened_shells", "computer_updates"]) {
        database.run(`DELETE FROM ${table} WHERE computer_id = ?`, [computerId]);
      }
      computers.tell(computerId, { deleted_at: clock.now() });
    });
    connectedComputers.hangUp(computerId, computerRefused.computer);
    if (!hostedComputers.has(computerId)) return;
    void computerLifecycle.run(computerId, () => hostedComputers.remove(computerId));
  }
}
