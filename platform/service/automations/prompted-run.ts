import type { Question } from "../conversation/agent/tools/tool.ts";
import type { UserMessage } from "../conversation/rows/message-rows.ts";
import type { ServiceParts } from "../parts.ts";
import { automationPrompt } from "./automation-prompt.ts";
import type { RunNotes } from "./run-notes.ts";

const extent =
  '"Allow" also holds for later runs of this automation, until somebody changes its prompt.';

/** A turn that answers the very prompt of an automation, by itself or because its user has it run now. */
export class PromptedRun {
  private constructor(
    private readonly notes: RunNotes,
    readonly automationId: string,
    /** In which its schedule is written. */
    readonly timeZone: string | undefined,
  ) {}

  /** Null also for a prompt that was edited in the conversation: these are words of the user like any others. */
  static of(
    { rows, runNotes: notes }: Pick<ServiceParts, "rows" | "runNotes">,
    { id, text, threadId, userId }: UserMessage,
  ): PromptedRun | null {
    const automationId = notes.ofMessage(id) ?? rows.read("threads", threadId)?.automation_id;
    const row = automationId ? rows.read("automations", automationId) : null;
    const isItsOwn = row?.user_id === userId && automationPrompt(row.config)?.content === text;
    if (!isItsOwn) return null;
    const timeZone = row.schedule_timezone || undefined;
    return new PromptedRun(notes, String(automationId), timeZone);
  }

  /** The message of the run before this one. */
  get lastId(): string | null {
    return this.notes.read(this.automationId).last_id;
  }

  isGranted(grant: string): boolean {
    return this.grants.includes(grant);
  }

  /** For all runs to come. */
  keep(grant: string): void {
    if (this.isGranted(grant)) return;
    this.notes.write(this.automationId, { grants: JSON.stringify([...this.grants, grant]) });
  }

  /** The question, with how long its "Allow" holds. */
  ask(question: Question): Question {
    return { ...question, description: [question.description, extent].join("\n\n") };
  }

  private get grants(): string[] {
    return JSON.parse(this.notes.read(this.automationId).grants ?? "[]");
  }
}
