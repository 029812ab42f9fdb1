import { randomUUID } from "node:crypto";
import { isUuid } from "#shared/sync/row-id.ts";
import type { Row } from "#shared/sync/schema.ts";
import { type AppDefinition, readAppDefinition, readStored } from "#shared/types/app-definition.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal } from "../refusal.ts";
import type { SecretPayload } from "../vault/vault.ts";
import { isAccount } from "./is-account.ts";

/** Where an account is to stand. The client has chosen its id. */
export interface AccountPlace {
  id: string;
  spaceId: string;
  userId: string;
  connectorId: string;
}

/** What a user sees of an account. */
export interface AccountIdentity {
  displayName: string;
  descriptor: string;
}

export interface Connector extends Pick<AppDefinition, "setup" | "maxInstallations"> {
  title: string;
  slug: string;
}

/**
 * The accounts in which the agents of a space work. Each is a drive item without a path, which no drive
 * shows, and its credentials lie in the vault.
 */
export class ConnectedAccounts {
  constructor(
    private readonly parts: Pick<ServiceParts, "clock" | "database" | "rows" | "vault">,
  ) {}

  /** The account, while it is one of this space. */
  find(spaceId: string, id: string): Row<"drive_items"> | null {
    const row = this.parts.rows.read("drive_items", id);
    return row?.space_id === spaceId && isAccount(row) ? row : null;
  }

  /** The connector of an account that is there or that it has room for. Refuses any other. */
  connectorFor({ id, spaceId, connectorId }: AccountPlace): Connector {
    const { database, rows } = this.parts;
    const app = rows.read("apps", connectorId);
    if (!app || readStored(app.source)?.type !== "system") {
      throw new Refusal(404, "There is no such integration.");
    }
    const { setup, maxInstallations } = readAppDefinition(app.definition);
    const connector = {
      title: app.title || app.slug || "",
      slug: app.slug ?? "",
      setup,
      maxInstallations,
    };
    if (this.find(spaceId, id)?.app_id === connectorId) return connector;

    const { title } = connector;
    if (app.availability === "coming_soon") {
      throw new Refusal(409, `${title} can't be connected yet.`);
    }
    if (!isUuid(id) || rows.read("drive_items", id)) {
      throw new Refusal(400, "This id can't stand for a new account.");
    }
    const sql = "SELECT count(*) AS count FROM drive_items WHERE space_id = ? AND app_id = ?";
    const [counted] = database.all(sql, [spaceId, connectorId]);
    if (Number(counted?.count) < maxInstallations) return connector;
    throw new Refusal(409, `This space can't have another account of ${title}.`);
  }

  /** Makes the account, or renews the one that is there. */
  connect(
    place: AccountPlace,
    { displayName, descriptor }: AccountIdentity,
    credentials: SecretPayload | null,
  ): void {
    const { clock, database, rows } = this.parts;
    const { id, spaceId, userId, connectorId } = place;
    const now = clock.now();
    database.transaction(() => {
      const { title, slug } = this.connectorFor(place);
      const before = rows.read("drive_items", id);
      const identity = {
        externalSubjectKey: id,
        externalScopeKey: "credentials",
        displayName,
        descriptor,
      };
      rows.write("drive_items", id, {
        space_id: spaceId,
        name: title,
        path: "",
        parent_path: "",
        type: "app",
        app_id: connectorId,
        app_managed: 1,
        credential_id:
          credentials &&
          this.saveCredentials(before, { spaceId, title, slug, displayName }, credentials),
        app_installation_state: "installed",
        app_installation_identity: JSON.stringify(identity),
        app_installation_error: null,
        created_by: before?.created_by ?? userId,
        created_at: before?.created_at ?? now,
        updated_at: now,
      });
    });
  }

  /** Forgets its credentials too, and which agents had it. */
  disconnect(spaceId: string, id: string): void {
    const { database, rows, vault } = this.parts;
    const account = this.find(spaceId, id);
    if (!account) return;
    database.transaction(() => {
      const secretId = account.credential_id ?? "";
      if (secretId) {
        vault.remove(secretId);
        rows.write("secrets", secretId, null);
      }
      rows.write("drive_items", id, null);
      this.takeFromAgents(spaceId, id);
    });
  }

  private takeFromAgents(spaceId: string, id: string): void {
    const { clock, database, rows } = this.parts;
    const sql = `
      SELECT id, context_revision AS revision,
        (SELECT json_group_array(value) FROM json_each(app_installation_ids) WHERE value <> ?1) AS others
      FROM agents
      WHERE space_id = ?2 AND json_valid(app_installation_ids) AND instr(app_installation_ids, ?1)`;
    for (const agent of database.all(sql, [id, spaceId])) {
      rows.write("agents", String(agent.id), {
        app_installation_ids: String(agent.others),
        context_revision: Number(agent.revision) + 1,
        updated_at: clock.now(),
      });
    }
  }

  /** Members see only that there is a connection, and whose. */
  private saveCredentials(
    account: Row<"drive_items"> | null,
    of: { spaceId: string; title: string; slug: string; displayName: string },
    credentials: SecretPayload,
  ): string {
    const { clock, rows, vault } = this.parts;
    const id = account?.credential_id ?? randomUUID();
    const metadata = { provider: of.slug, account: of.displayName, status: "connected" };
    const fields = Object.keys(metadata).map((key) => ({ key, source: "metadata", type: "text" }));
    vault.write(id, credentials);
    rows.write("secrets", id, {
      value_id: id,
      space_id: of.spaceId,
      type: "app_credential",
      body_mode: "fields",
      name: of.title,
      fields: JSON.stringify(fields),
      metadata: JSON.stringify(metadata),
      created_at: rows.read("secrets", id)?.created_at ?? clock.now(),
      updated_at: clock.now(),
    });
    return id;
  }
}
