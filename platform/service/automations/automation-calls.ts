import { randomUUID } from "node:crypto";
import { z } from "zod";
import { needsTime } from "#shared/schedules/automation-state.ts";
import { nextRunTime, singleRunTime } from "#shared/schedules/next-run.ts";
import { deterministicUuid } from "#shared/sync/deterministic-uuid.ts";
import type { Row } from "#shared/sync/schema.ts";
import type { JsonRecord, ToolOutput } from "#shared/types/chat.ts";
import { obstacleToCaller, workFor } from "../computers/current-caller.ts";
import type { CallEffect, SurroundingParts } from "../conversation/agent/surroundings.ts";
import { timeIn, timeZoneOf } from "../conversation/agent/time-zone.ts";
import type { UserMessage } from "../conversation/rows/message-rows.ts";
import { refuseLongName } from "../long-names.ts";
import { parseJson } from "../parse-json.ts";
import { Refusal } from "../refusal.ts";
import { agentOf } from "./agent-of.ts";
import { type AutomationPrompt, automationPrompt } from "./automation-prompt.ts";
import { changedAutomation } from "./changed-automation.ts";
import { failureOfRun } from "./run-failure.ts";

const callInput = z.object({
  id: z.string().optional(),
  name: z.string().trim().min(1).optional(),
  /** Of five fields, for one that comes again and again. */
  schedule: z.string().trim().optional(),
  /** For one that runs once, as in "2026-03-01T09:00". */
  run_at: z.string().optional(),
  schedule_timezone: z.string().optional(),
  enabled: z.boolean().optional(),
  config: z.record(z.string(), z.unknown()).default({}),
});

type CallInput = z.infer<typeof callInput>;

const shownRuns = 3;

const timeHasPassed = "This time has passed.";

const outcomeNames = { completed: "success", errored: "failed", stopped: "stopped" };

/** What the agent's tool `automation` does for the user of a message. Whatever it throws is for the agent to read. */
export class AutomationCalls {
  constructor(
    private readonly parts: SurroundingParts,
    private readonly message: UserMessage,
    /** Hears of the thread of a run. */
    private readonly tell: (meta: { childThreadId: string }) => void = () => {},
  ) {}

  /** An action that is none of these is only played. */
  async carryOut({ action, ...fields }: JsonRecord): Promise<CallEffect> {
    const { data: input, error } = callInput.safeParse(fields);
    if (!input) return { error: z.prettifyError(error) };
    if (action === "create") return { output: this.create(input) };
    if (action === "update") return { output: this.update(input) };
    if (action === "delete") return { output: this.delete(input) };
    if (action === "run") return { output: await this.run(input) };
    return {};
  }

  /** The times of the first runs, by which people know a schedule. Empty when the call names none. */
  firstRuns(fields: JsonRecord): string[] {
    const input = callInput.parse(fields);
    const schedule = this.scheduleOf(input, input.id ? this.find(input) : undefined);
    if (!schedule) return [];
    if (schedule.run_at) return [timeText(schedule.run_at, this.timeZone)];
    const timeZone = schedule.schedule_timezone || undefined;
    const times: number[] = [];
    let time: number | null = this.parts.service.clock.now();
    while (times.length < shownRuns) {
      time = nextRunTime(String(schedule.schedule), time, timeZone);
      if (time === null) break;
      times.push(time);
    }
    return times.map((time) => timeText(time, timeZone));
  }

  /** When one runs, with the time zone in which that is meant. */
  timesOf({ run_at, schedule, schedule_kind, schedule_timezone }: Row<"automations">) {
    if (schedule_kind === "once") return `once, ${timeText(Number(run_at), this.timeZone)}`;
    return `${schedule} in ${schedule_timezone ?? Intl.DateTimeFormat().resolvedOptions().timeZone}`;
  }

  private create(input: CallInput): ToolOutput {
    const { clock, rows } = this.parts.service;
    const { id: messageId, spaceId, threadId, userId } = this.message;
    if (!input.name) throw new Refusal(422, "An automation needs a name.");
    refuseLongName(input.name);
    const schedule = this.scheduleOf(input);
    if (!schedule) throw new Refusal(422, "An automation needs a schedule.");
    const agentId = rows.read("threads", threadId)?.agent_id ?? null;
    // A step that is played again after a restart makes no second one. Several in a message may have one name.
    const id = deterministicUuid(messageId, `automation ${JSON.stringify(input)}`);
    rows.write("automations", id, {
      ...schedule,
      space_id: spaceId,
      user_id: userId,
      name: input.name,
      enabled: input.enabled === false ? 0 : 1,
      agent_id: agentId === this.parts.service.spaces.assistantOf(spaceId) ? null : agentId,
      config: configOf(input.config),
      consecutive_failures: 0,
      created_at: clock.now(),
      updated_at: clock.now(),
    });
    return this.outputOf(id);
  }

  private update(input: CallInput): ToolOutput {
    const { clock, rows } = this.parts.service;
    const before = this.find(input);
    refuseLongName(input.name, before.name);
    const now = clock.now();
    const isRewritten = Object.keys(input.config).length > 0;
    const after: Row<"automations"> = {
      ...before,
      ...this.scheduleOf(input, before),
      name: input.name ?? before.name,
      ...(input.enabled !== undefined && { enabled: input.enabled ? 1 : 0 }),
      ...(isRewritten && { config: configOf({ ...storedConfigOf(before), ...input.config }) }),
      updated_at: now,
    };
    if (input.enabled && needsTime(after, now)) throw new Refusal(422, timeHasPassed);
    const { userId } = this.message;
    rows.write("automations", before.id, changedAutomation({ userId, before, after, now }));
    return this.outputOf(before.id);
  }

  private delete(input: CallInput): ToolOutput {
    const { id } = this.find(input);
    const output = this.outputOf(id);
    this.parts.service.rows.write("automations", id, null);
    return output;
  }

  /** In a thread of its own, and over when the agent has answered there. */
  private async run(input: CallInput): Promise<ToolOutput> {
    const { rows, service } = this.parts;
    const automation = this.find(input);
    const { id } = automation;
    const { isQuiet: _, ...request } = promptOf(automation.config);
    const runId = randomUUID();
    const end = this.parts.runEnd(runId);
    const [run] = service.database.all(
      "SELECT obstacle FROM automation_runs WHERE automation_id = ?",
      [id],
    );
    workFor((run?.obstacle as string | null) ?? obstacleToCaller(), () =>
      service.database.transaction(() => {
        rows.threads.createChild(this.message.threadId, runId, {
          title: automation.name,
          agent_id: agentOf(service, automation)?.id ?? null,
          automation_id: id,
        });
        const posting = { id, name: automation.name ?? "", dueAt: service.clock.now() };
        this.parts.post(
          this.message.userId,
          { ...request, threadId: runId },
          { automation: posting },
        );
      }),
    );

    this.tell({ childThreadId: runId });

    const { row } = this.outputOf(id);
    const ended = await end;
    if (ended.outcome && service.rows.read("automations", id)) {
      service.rows.write("automations", id, {
        last_run_at: service.clock.now(),
        last_error: failureOfRun(ended)?.text ?? null,
        thread_id: runId,
      });
    }
    const outcomeName = ended.outcome ? outcomeNames[ended.outcome] : "awaiting_action";
    // Of a long answer the agent gets only a part, so it comes last.
    return { row: { ...row, outcome: outcomeName, runId, answer: ended.answer } };
  }
  /** By its id, else the newest one of its name. */
  private find({ id = "", name = "" }: CallInput): Row<"automations"> {
    const [automation] = this.parts.service.database.all(
      `SELECT * FROM automations WHERE space_id = ? AND (id = ? OR (? = '' AND name = ?))
       ORDER BY created_at DESC LIMIT 1`,
      [this.message.spaceId, id, id, name],
    );
    if (!automation) throw new Refusal(422, "There is no such automation.");
    return automation as Row<"automations">;
  }

  /** Null when the call names none. A time zone alone is for the schedule that there was before. */
  private scheduleOf(
    { run_at, schedule, schedule_timezone }: CallInput,
    before?: Row<"automations">,
  ): Partial<Row<"automations">> | null {
    const cron = schedule ?? (schedule_timezone && before?.schedule);
    if (run_at === undefined && cron === undefined) return null;
    const now = this.parts.service.clock.now();
    const timezone = schedule_timezone ?? this.timeZone ?? null;
    const there = timezone ? ` in the time zone "${timezone}"` : "";
    if (run_at !== undefined) {
      const time = singleRunTime(run_at, timezone);
      if (time === null)
        throw new Refusal(422, `"${run_at}" is no time${there}. Write it as 2026-03-01T09:00.`);
      if (time <= now) throw new Refusal(422, timeHasPassed);
      return { schedule_kind: "once", schedule: "", run_at: time, schedule_timezone: null };
    }
    if (!cron) throw new Refusal(422, 'A time for a single run is named by "run_at".');
    if (nextRunTime(cron, now, timezone) === null) {
      throw new Refusal(422, `"${cron}" never comes due${there}.`);
    }
    return { schedule_kind: "cron", schedule: cron, run_at: null, schedule_timezone: timezone };
  }

  private get timeZone(): string | undefined {
    return timeZoneOf(this.parts.service, this.message);
  }

  /** All that clients show of it below the call. */
  private outputOf(automationId: string) {
    const { id, name, schedule, enabled } =
      this.parts.service.rows.read("automations", automationId) ?? {};
    return { row: { id, name, schedule, enabled: enabled === 1 } };
  }
}

/** In the words of a time zone, and with its name. */
function timeText(time: number, timeZone: string | undefined): string {
  const { text, zone } = timeIn(timeZone, time);
  return `${text} (${zone})`;
}

function storedConfigOf({ config }: Row<"automations">): object | null {
  return parseJson(config) as object | null;
}

function promptOf(config: unknown): AutomationPrompt {
  const prompt = automationPrompt(config);
  if (!prompt) throw new Refusal(422, "An automation needs a prompt.");
  return prompt;
}

function configOf(config: object): string {
  const json = JSON.stringify({ mode: "work", files: [], ...config });
  promptOf(json);
  return json;
}
