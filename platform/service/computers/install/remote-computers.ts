import { randomBytes, randomUUID } from "node:crypto";
import { refuseLongName } from "../../long-names.ts";
import type { ServiceParts } from "../../parts.ts";
import { Refusal } from "../../refusal.ts";

const tokenLifetimeMs = 24 * 3_600_000;

type Parts = Pick<
  ServiceParts,
  "clock" | "computers" | "connectedComputers" | "database" | "machineTokens"
>;

/** What the program of a computer needs to speak for it. */
export interface ComputerCredentials {
  computerId: string;
  label: string;
  machineToken: string;
}

/** Computers that members add by name. A command on the machine itself links it. */
export class RemoteComputers {
  constructor(private readonly parts: Parts) {
    // Its program may come back while a new command waits for the user.
    parts.connectedComputers.onConnect(({ computerId }) => {
      if (parts.computers.read(computerId)?.provider_payload) this.noteLinked(computerId);
    });
  }

  /** Answers its id. Its row has the token for the command. */
  add(spaceId: string, userId: string, label: string): string {
    const { computers, database } = this.parts;
    refuseLongName(label);
    const id = randomUUID();
    database.transaction(() => {
      const row = { type: "device", connection_state: "offline", lifecycle_operation: "idle" };
      computers.write(id, { ...row, ...this.awaitLink(id, userId) });
      computers.join(spaceId, id, label);
    });
    return id;
  }

  /** Offers a new command for a machine whose program is gone. Answers false for a computer that no command has linked. */
  renew(computerId: string): boolean {
    const { computers, database } = this.parts;
    const sql = "SELECT user_id FROM install_tokens WHERE computer_id = ?";
    const [known] = database.all(sql, [computerId]);
    if (!known) return false;
    database.transaction(() => {
      const link = this.awaitLink(computerId, known.user_id as string | null);
      computers.tell(computerId, { lifecycle_operation: "idle", ...link });
    });
    return true;
  }

  /** Links the machine that has the token, which holds once. */
  async link(token: string): Promise<ComputerCredentials> {
    const { clock, computers, database, machineTokens } = this.parts;
    const [known] = database.all("SELECT * FROM install_tokens WHERE token = ?", [token]);
    const computerId = String(known?.computer_id);
    if (!known || !computers.read(computerId)) {
      throw new Refusal(404, "This install token belongs to no computer.");
    }
    if (known.is_used) throw new Refusal(410, "This install token has been used.");
    if (Number(known.expires_at) < clock.now()) {
      throw new Refusal(410, "This install token has expired.");
    }
    database.transaction(() => {
      database.run("UPDATE install_tokens SET is_used = 1 WHERE token = ?", [token]);
      this.noteLinked(computerId);
    });
    const sql = "SELECT label FROM computer_space_memberships WHERE computer_id = ?";
    const label = String(database.all(sql, [computerId])[0]?.label);
    return { computerId, label, machineToken: await machineTokens.sign(computerId) };
  }

  /** Makes a new token, and answers the columns by which its computer offers the command. */
  private awaitLink(computerId: string, userId: string | null) {
    const { clock, database } = this.parts;
    const token = randomBytes(16).toString("hex");
    const expiresAt = clock.now() + tokenLifetimeMs;
    const values = [token, computerId, expiresAt, userId];
    database.run("INSERT INTO install_tokens VALUES (?, ?, ?, 0, ?)", values);
    const provider_payload = JSON.stringify({ kind: "install_token", token, expiresAt });
    return { provider_phase: "preparing", provider_payload };
  }

  private noteLinked(computerId: string) {
    const linked = { provider_phase: "ready", provider_payload: null };
    this.parts.computers.tell(computerId, linked);
  }
}
