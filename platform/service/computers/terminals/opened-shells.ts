import type { ComputerMethods } from "#shared/types/computer-line.ts";
import type { ServiceParts } from "../../parts.ts";
import type { ComputerLine } from "../computer-line.ts";
import { computerOf } from "../refusals.ts";

type Parts = Pick<
  ServiceParts,
  "callers" | "connectedComputers" | "database" | "devices" | "rows" | "spaces"
>;

interface OpenedShell {
  id: string;
  spaceId: string;
  /** The user or computer that has asked for it. */
  openedBy: string;
}

/**
 * Knows who has opened which shell by way of this service. A shell outlives all who show it, but not the way on which
 * it was reached: when its opener loses the space, or the space that computer, it ends. On a device of theirs it stays.
 */
export class OpenedShells {
  constructor(private readonly parts: Parts) {
    const { callers, connectedComputers } = parts;
    callers.onLeave(() => {
      for (const line of connectedComputers.all) this.endLeft(line);
    });
    connectedComputers.onConnect((line) => this.follow(line));
  }

  /** Its opener may have left while it started. */
  note(line: ComputerLine, { id, spaceId, openedBy }: OpenedShell): void {
    const sql = "INSERT OR REPLACE INTO opened_shells VALUES (?, ?, ?, ?)";
    this.parts.database.run(sql, [id, line.computerId, spaceId, openedBy]);
    this.endLeft(line);
  }

  /** While a computer was away, shells of it may have ended, and members left. */
  private follow(line: ComputerLine) {
    const known = this.shellsOn(line.computerId);
    if (known.length === 0) return;
    line.ask("terminal.list", {}, (answer) => {
      if (!answer || "error" in answer) return;
      const running = answer.result as ComputerMethods["terminal.list"]["result"];
      for (const { id } of known) if (!running.some((shell) => shell.id === id)) this.forget(id);
      this.endLeft(line);
    });
  }

  private endLeft(line: ComputerLine) {
    for (const shell of this.shellsOn(line.computerId)) {
      if (this.mayGoOn(line.computerId, shell)) continue;
      line.ask("terminal.kill", { sessionId: shell.id }, (answer) => {
        if (answer) this.forget(shell.id);
      });
    }
  }

  private mayGoOn(computerId: string, { spaceId, openedBy }: OpenedShell): boolean {
    const { devices, spaces } = this.parts;
    if (devices.isOf(openedBy, computerId)) return true;
    return (
      spaces.hasMember(spaceId, openedBy) && computerOf(this.parts, spaceId, computerId) !== null
    );
  }

  private shellsOn(computerId: string): OpenedShell[] {
    const sql = `SELECT id, space_id AS spaceId, opened_by AS openedBy
      FROM opened_shells WHERE computer_id = ?`;
    return this.parts.database.all(sql, [computerId]) as unknown as OpenedShell[];
  }

  private forget(id: string) {
    this.parts.database.run("DELETE FROM opened_shells WHERE id = ?", [id]);
  }
}
