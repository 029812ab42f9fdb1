import { randomUUID } from "node:crypto";
import { z } from "zod";
import type { SqlRow } from "#shared/sync/engine.ts";
import type { RequiredActionButton } from "#shared/types/chat.ts";
import { Refusal } from "../../../refusal.ts";
import { writeTeammate } from "../../rows/teammates.ts";
import { allowButton } from "../ordinary-script.ts";
import { action, type CallContext, type Question, type Tool } from "./tool.ts";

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
      question: ({ name, ...texts }) => ask(`Add the agent "${name}"?`, texts),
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
      onlyReads: () => true,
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
      onlyReads: () => true,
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
      question({ agentId, ...changes }, call) {
        return ask(`Change the agent "${agentIn(agentId, call).name}"?`, changes);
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
      question({ agentId }, call) {
        const { name } = deletableAgent(agentId, call);
        return {
          title: `Delete the agent "${name}" for good?`,
          description: lossesWith(agentId, call),
          elements: skipOrDelete,
        };
      },
      async run({ agentId }, call) {
        const { name } = deletableAgent(agentId, call);
        await upload(agentId, { deleted_at: call.service.clock.now() }, call);
        return `Deleted ${name}`;
      },
    }),
  },
};

/** Keys don't press it, so nobody deletes so much by mistake. */
const skipOrDelete = allowButton.map(
  (button): RequiredActionButton => ({ ...button, variant: "destructive" }),
);

interface Changes {
  name?: string;
  description?: string;
  enabled?: boolean;
  instructions?: string;
}

/** Any member may talk with it then, and it does what it is told here. */
function ask(title: string, { name, description, enabled, instructions }: Changes): Question {
  const lines = [
    "All members of this space have it.",
    name !== undefined && `Its name will be "${name}".`,
    description && `Description: ${description}`,
    enabled !== undefined && `It would be switched ${enabled ? "on" : "off"}.`,
    instructions !== undefined && `\nIts instructions:\n${instructions || "(none)"}`,
  ];
  return { title, description: lines.filter(Boolean).join("\n"), elements: allowButton };
}

/** A member who deletes one has to type its name. This has to be as plain. */
function lossesWith(agentId: string, { service: { database } }: CallContext): string {
  const [talks] = database.all(
    `SELECT count(*) AS count, count(DISTINCT user_id) AS users FROM threads
     WHERE agent_id = ? AND EXISTS (SELECT 1 FROM messages WHERE thread_id = threads.id)`,
    [agentId],
  );
  const automations = database
    .all("SELECT name FROM automations WHERE agent_id = ? ORDER BY name", [agentId])
    .map(({ name }) => `"${name}"`);
  const losses = [
    talks?.count !== 0 &&
      `All conversations with it: ${talks?.count}, of ${talks?.users === 1 ? "one member" : `${talks?.users} members`}`,
    automations.length > 0 && `Its automations: ${automations.join(", ")}`,
  ].filter(Boolean);
  const start = "All members lose it, and nobody can bring it back.";
  return losses.length === 0 ? start : [`${start} With it goes:`, ...losses].join("\n");
}

function deletableAgent(agentId: string, call: CallContext): SqlRow {
  const row = agentIn(agentId, call);
  if (agentId !== call.service.spaces.assistantOf(call.message.spaceId)) return row;
  throw new Refusal(422, "A space can't be without its assistant.");
}

function agentIn(agentId: string, { service, message }: CallContext): SqlRow {
  const row = service.rows.read("agents", agentId);
  if (row?.space_id === message.spaceId && row.deleted_at === null) return row;
  throw new Refusal(404, "There is no such agent in this space.");
}

function upload(id: string, values: SqlRow, { service, message }: CallContext) {
  const data = { ...values, updated_at: service.clock.now() };
  return service.userRequests.upload(message.userId, { table: "agents", op: "PATCH", id, data });
}
