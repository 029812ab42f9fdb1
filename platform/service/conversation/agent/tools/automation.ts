import { z } from "zod";
import { isOn } from "#shared/schedules/automation-state.ts";
import type { SqlRow } from "#shared/sync/engine.ts";
import type { JsonRecord } from "#shared/types/chat.ts";
import { AutomationCalls } from "../../../automations/automation-calls.ts";
import { automationPrompt } from "../../../automations/automation-prompt.ts";
import { Refusal } from "../../../refusal.ts";
import { allowButton } from "../ordinary-script.ts";
import { messageText } from "./message-text.ts";
import {
  action,
  type CallContext,
  type Question,
  type Tool,
  type ToolAction,
  type ToolAnswer,
} from "./tool.ts";

const id = z.string().describe("The automation's id");
const name = z.string().trim().min(1);
const values = {
  schedule: z.string().optional().describe('Five fields, as in "0 9 * * 1-5"'),
  run_at: z
    .string()
    .optional()
    .describe("In place of a schedule, for a single run: a time such as 2026-03-01T09:00:00+01:00"),
  schedule_timezone: z.string().optional().describe("The user's, if it is left out"),
};
const config = z.object({
  prompt: messageText.describe("What a run asks, without this conversation to go by"),
});

interface Changes extends JsonRecord {
  name?: string;
  schedule?: string;
  config?: { prompt?: string };
}

function changing(about: string, done: string, values: JsonRecord): ToolAction {
  return action({
    about,
    input: { id },
    consequence: ({ id }, call) =>
      `The automation "${automationIn(id, call).name}" would be ${done}.`,
    run: ({ id }, call) => carryOut({ ...values, id }, call),
  });
}

export const automation: Tool = {
  name: "automation",
  about: "Prompts that run by themselves at set times.",
  actions: {
    create: action({
      about: "makes one with a schedule or a `run_at`",
      input: { name, ...values, config },
      question: ({ name, ...input }, call) => ask(`Add the automation "${name}"?`, input, call),
      run: (input, call) => carryOut({ action: "create", ...input }, call),
    }),
    update: action({
      about: "changes one",
      input: { id, name: name.optional(), ...values, config: config.partial().optional() },
      question: askForChange,
      run(input, call) {
        call.requireGrant(askForChange(input, call));
        return carryOut({ action: "update", ...input }, call);
      },
    }),
    enable: changing("switches one on", "switched on", { action: "update", enabled: true }),
    disable: changing("switches one off", "switched off", { action: "update", enabled: false }),
    delete: changing("deletes one", "deleted", { action: "delete" }),
    run: action({
      about: "runs one now, and waits for its end",
      input: { id },
      question: askForRun,
      run({ id }, call) {
        const question = askForRun({ id }, call);
        if (question) call.requireGrant(question);
        return carryOut({ action: "run", id }, call);
      },
    }),
    list: action({
      about: "all of the space",
      input: {},
      run(_, { service, message }) {
        const found = service.database.all(
          "SELECT * FROM automations WHERE space_id = ? ORDER BY name LIMIT 200",
          [message.spaceId],
        ) as SqlRow[];
        const lines = found.map((row) => {
          const { id, name, schedule, run_at } = row;
          const time = schedule || new Date(Number(run_at)).toISOString();
          return `${name} (${id}): ${time}${isOn(row) ? "" : ", off"}`;
        });
        return { content: lines.join("\n") || "There is none.", total: lines.length };
      },
    }),
    get: action({
      about: "what one asks, and how its last run went",
      input: { id },
      run({ id }, call) {
        const row = automationIn(id, call);
        const { name, schedule, run_at, enabled, config, last_run_at, last_error } = row;
        return JSON.stringify({ name, schedule, run_at, enabled, config, last_run_at, last_error });
      },
    }),
  },
};

/** It goes on for ever in the name of its user, who sees no more of it than what comes of each run. */
function ask(title: string, input: Changes, call: CallContext): Question {
  const times = callsOf(call).firstRuns(withRunTime(input));
  const lines = [
    "It runs by itself, in your name.",
    input.name && `Its name will be "${input.name}".`,
    times.length > 0 && `\nWhen:\n${times.join("\n")}${input.schedule ? "\nand so on" : ""}`,
    input.config?.prompt && `\nWhat it asks then:\n${input.config.prompt}`,
  ];
  return { title, description: lines.filter(Boolean).join("\n"), elements: allowButton };
}

function askForChange({ id, ...input }: Changes & { id: string }, call: CallContext) {
  const row = automationIn(id, call);
  const config = { prompt: automationPrompt(row.config)?.content, ...input.config };
  const question = ask(`Change the automation "${row.name}"?`, { ...input, config }, call);
  return { ...question, grant: grantOf(row, call) };
}

/** Users know what their own ones ask. That of another member would be said in their name. */
function askForRun({ id }: { id: string }, call: CallContext) {
  const row = automationIn(id, call);
  if (row.user_id === call.message.userId) return null;
  return {
    title: `Run the automation "${row.name}" now?`,
    description: `Another member has written it. In your name it asks:\n${automationPrompt(row.config)?.content}`,
    elements: allowButton,
    grant: grantOf(row, call),
  };
}

/** Its author may change it while the user reads. Then they are asked anew. */
function grantOf({ id, config }: SqlRow, { toolCallId }: CallContext): string {
  return `automation ${JSON.stringify([toolCallId, id, config])}`;
}

function automationIn(id: string, { service, message }: CallContext): SqlRow {
  const row = service.rows.read("automations", id);
  if (row?.space_id === message.spaceId) return row;
  throw new Refusal(404, "There is no such automation.");
}

async function carryOut(input: JsonRecord, call: CallContext): Promise<ToolAnswer> {
  const { error, output } = await callsOf(call).carryOut(withRunTime(input));
  if (error) throw new Refusal(422, error);
  return output ?? {};
}

function callsOf({ around, message, tell }: CallContext): AutomationCalls {
  return new AutomationCalls(around.parts, message, tell);
}

function withRunTime({ run_at, ...input }: JsonRecord): JsonRecord {
  if (run_at === undefined) return input;
  const time = Date.parse(String(run_at));
  if (Number.isNaN(time)) throw new Refusal(422, `"${run_at}" is no time.`);
  return { ...input, run_at: time };
}
