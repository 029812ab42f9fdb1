import { randomBytes, randomUUID } from "node:crypto";
import { refuseLongName } from "../../long-names.ts";
import type { ServiceParts } from "../../parts.ts";
import { Refusal } from "../../refusal.ts";

const tokenLifetimeMs = 24 * 3_600_000;

type Parts = Pick<ServiceParts, "clock" | "computers" | "database" | "machineTokens">;

/** What the program of a computer needs to speak for it. */
export interface ComputerCredentials {
  computerId: string;
  label: string;
  machineToken: string;
}

/** Computers that members add by name. A command on the machine itself links it. */
export class RemoteComputers {
  constructor(private readonly parts: Parts) {}

  /** Answers its id. Its row has the token for the command. */
  add(spaceId: string, userId: string, label: string): string {
    const { clock, computers, database } = this.parts;
    refuseLongName(label);
    const id = randomUUID();
    const token = randomBytes(16).toString("hex");
    const expiresAt = clock.now() + tokenLifetimeMs;
    database.transaction(() => {
      const values = [token, id, expiresAt, userId];
      database.run("INSERT INTO install_tokens VALUES (?, ?, ?, 0, ?)", values);
      computers.write(id, {
        type: "device",
        connection_state: "offline",
        lifecycle_operation: "idle",
        provider_phase: "preparing",
        provider_payload: JSON.stringify({ kind: "install_token", token, expiresAt }),
      });
      computers.join(spaceId, id, label);
    });
    return id;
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
      computers.tell(computerId, { provider_phase: "ready", provider_payload: null });
    });
    const sql = "SELECT label FROM computer_space_memberships WHERE computer_id = ?";
    const label = String(database.all(sql, [computerId])[0]?.label);
    return { computerId, label, machineToken: await machineTokens.sign(computerId) };
  }
}
