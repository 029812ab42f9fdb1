import { z } from "zod";
import { refuseComputers } from "../../../spaces/require-member.ts";
import { sqlRiskOf } from "./sql-risk.ts";
import { action, type CallContext, nameInSpace, type Tool } from "./tool.ts";

const databaseId = z.string();
const name = z.string().trim().min(1);

const maxRows = 1_000;

export const db: Tool = {
  name: "db",
  about: "The Postgres databases of the space.",
  isOffered: ({ parts }) => parts.service.postgresScript !== undefined,
  actions: {
    list: action({
      about: "all of them",
      input: {},
      run(_, { service, message }) {
        const found = service.database.all(
          "SELECT id, name FROM databases WHERE space_id = ? AND deleted_at IS NULL ORDER BY name",
          [message.spaceId],
        );
        const lines = found.map(({ id, name }) => `${name} (database ${id})`);
        return { content: lines.join("\n") || "There is none.", total: lines.length };
      },
    }),
    create: action({
      about: "makes an empty one. Clients find its address in the vault, as a secret of its name",
      input: { name },
      async run({ name }, call) {
        const { id } = await call.ask<{ id: string }>(`POST ${pathOf(call)}`, { name });
        return `Created ${name} (database ${id})`;
      },
    }),
    rename: action({
      about: "gives one another name",
      input: { databaseId, newName: name },
      async run({ databaseId, newName }, call) {
        await call.ask(`PATCH ${pathOf(call, databaseId)}`, { newName });
        return `Renamed to ${newName}`;
      },
    }),
    delete: action({
      about: "deletes one. The user can restore it for two weeks",
      input: { databaseId },
      consequence: ({ databaseId }, call) =>
        `The database "${nameInSpace("databases", databaseId, call)}" would be deleted.`,
      async run({ databaseId }, call) {
        await call.ask(`DELETE ${pathOf(call, databaseId)}`);
        return "Deleted";
      },
    }),
    exec: action({
      about:
        "runs SQL on a connection of its own, so a transaction has to end in the same call. What changes something may have to be allowed by the user",
      input: { databaseId, sql: z.string().trim().min(1) },
      facts: ({ sql }) => ({ sqlRisk: sqlRiskOf(sql) }),
      async run({ databaseId, sql }, { service, message, signal }) {
        refuseComputers(service, message.userId);
        const readsOnly = sqlRiskOf(sql) === "low";
        const answer = await service.databases.query(message.spaceId, databaseId, sql, {
          readsOnly,
          signal,
        });
        const last = Array.isArray(answer) ? answer.at(-1) : answer;
        const { command, rowCount, rows = [] } = last ?? {};
        if (rows.length === 0) return `${command ?? "Done"}: ${rowCount ?? 0} rows`;
        const lines = rows.slice(0, maxRows).map((row: object) => JSON.stringify(row));
        const left = rows.length - lines.length;
        if (left > 0) lines.push(`[${left} more rows are left out. Ask for fewer.]`);
        return { content: lines.join("\n"), total: rows.length };
      },
    }),
  },
};

function pathOf({ message }: CallContext, databaseId?: string): string {
  const path = `/spaces/${message.spaceId}/databases`;
  return databaseId ? `${path}/${encodeURIComponent(databaseId)}` : path;
}
