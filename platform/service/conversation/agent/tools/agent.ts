import { randomUUID } from "node:crypto";
import { z } from "zod";
import type { SqlRow } from "#shared/sync/engine.ts";
import { Refusal } from "../../../refusal.ts";
import { writeTeammate } from "../../rows/teammates.ts";
import { action, type CallContext, type Tool } from "./tool.ts";

const agentId = z.string();
const name = z.string().trim().min(1);
const description = z.string().describe("What it is for, in one sentence that members read");
const instructions = z.string().describe("What it has to know and to do, written to itself");

export const agent: Tool = {
  name: "agent",
  about: "The agents of the space: teammates like you, each with a name and instructions.",
  actions: {
    create: action({
      about: "adds one, with whom the user can talk at once",
      input: { name, description: description.default(""), instructions },
      run(profile, { service, message }) {
        const id = randomUUID();
        if (!writeTeammate(service, message, id, profile)) {
          throw new Refusal(409, "An agent with this name already exists in this space.");
        }
        return `Created ${profile.name} (agent ${id})`;
      },
    }),

    list: action({
      about: "all of them",
      input: {},
      run(_, { service, message }) {
        const found = service.database.all(
          `SELECT id, name, description, enabled FROM agents
           WHERE space_id = ? AND deleted_at IS NULL ORDER BY name`,
          [message.spaceId],
        );
        const lines = found.map(({ id, name, description, enabled }) => {
          return `${name} (agent ${id}${enabled === 0 ? ", off" : ""}): ${description ?? ""}`;
        });
        return { content: lines.join("\n"), total: lines.length };
      },
    }),

    read: action({
      about: "the instructions of one",
      input: { agentId },
      run({ agentId }, call) {
        const { name, instructions } = agentIn(agentId, call);
        return `${name}\n\n${instructions ?? ""}`;
      },
    }),

    update: action({
      about: "changes one, or switches it on and off",
      input: {
        agentId,
        name: name.optional(),
        description: description.optional(),
        instructions: instructions.optional(),
        enabled: z.boolean().optional(),
      },
      async run({ agentId, enabled, ...values }, call) {
        agentIn(agentId, call);
        const data: SqlRow = {
          ...values,
          ...(enabled !== undefined && { enabled: Number(enabled) }),
        };
        await upload(agentId, data, call);
        return "Changed";
      },
    }),

    delete: action({
      about: "removes one with the conversations that members had with it",
      input: { agentId },
      async run({ agentId }, call) {
        const { name } = agentIn(agentId, call);
        if (agentId === call.service.spaces.assistantOf(call.message.spaceId)) {
          throw new Refusal(422, "A space can't be without its assistant.");
        }
        await upload(agentId, { deleted_at: call.service.clock.now() }, call);
        return `Deleted ${name}`;
      },
    }),
  },
};

function agentIn(agentId: string, { service, message }: CallContext): SqlRow {
  const row = service.rows.read("agents", agentId);
  if (row?.space_id === message.spaceId && row.deleted_at === null) return row;
  throw new Refusal(404, "There is no such agent in this space.");
}

function upload(id: string, values: SqlRow, { service, message }: CallContext) {
  const data = { ...values, updated_at: service.clock.now() };
  return service.userRequests.upload(message.userId, { table: "agents", op: "PATCH", id, data });
}
