import type { Statement } from "../../../sync/queries/sql.ts";
import {
  deleteTerminalSession,
  insertTerminalSession,
} from "../../../sync/queries/terminal-sessions.ts";
import type { ComputerEvent, ComputerMethods } from "../../../types/computer-line.ts";
import type { TerminalView } from "../../../types/terminal.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import { Listeners } from "../../ground/stores/listeners.ts";
import type { DaemonLine } from "./daemon-line.ts";

type Answer<Method extends keyof ComputerMethods> = ComputerMethods[Method]["result"];

/** What a shell writes, or in place of that the text that draws its whole screen. */
export type ShellOutput = Extract<ComputerEvent, { type: "terminal.output" | "terminal.replay" }>;

/** Somebody looks at an empty terminal meanwhile. */
const attachMs = 5_000;

/** The shells of this device. Each has a row, by which all members of the space see it. */
export class DeviceTerminals {
  private readonly outputs = new Listeners<ShellOutput>();
  private readonly exits = new Listeners<{ sessionId: string; exitCode: number }>();
  /** The shells in which somebody has typed here. */
  private readonly typedIn = new Set<string>();

  constructor(
    private readonly runtime: AppRuntime,
    private readonly line: DaemonLine,
  ) {}

  /** Answers the screen of one that runs with this id already. */
  async create(options: { id?: string; cwd?: string; name?: string; shell?: string } = {}) {
    const { id: sessionId, cwd, name, shell } = options;
    const params = { sessionId, cwd, name, shell };
    const answer = await this.line.call<Answer<"terminal.spawn">>("terminal.spawn", params);
    const { success, sessionId: id, createdAt, data, error } = answer;
    const { currentSpaceId: spaceId } = this.runtime.space;
    const { deviceComputerId: computerId } = this.runtime.computer;
    if (success && !data && id && spaceId && computerId) {
      // Whoever has asked must not miss what the shell writes meanwhile.
      const row = { id, spaceId, computerId, cwd, name };
      void this.change(insertTerminalSession(row, Date.now()));
    }
    return { success, id, createdAt, data, error };
  }

  async attach(sessionId: string) {
    const params = { sessionId };
    const answer = this.line.call<Answer<"terminal.attach">>("terminal.attach", params, attachMs);
    const { success, data = [], error } = await answer;
    return { success, data, error };
  }

  write(sessionId: string, data: string) {
    this.typedIn.add(sessionId);
    return this.line.call<Answer<"terminal.input">>("terminal.input", { sessionId, data });
  }

  resize(sessionId: string, view: TerminalView) {
    const params = { sessionId, ...view };
    return this.line.call<Answer<"terminal.resize">>("terminal.resize", params);
  }

  /** The daemon tells the rest only once enough of it was drawn. */
  noteDrawn(sessionId: string, at: number) {
    return this.line.call<Answer<"terminal.taken">>("terminal.taken", { sessionId, at });
  }

  async close(sessionId: string) {
    const answer = await this.line.call<Answer<"terminal.kill">>("terminal.kill", { sessionId });
    if (answer.success) {
      this.closeTabs(sessionId);
      this.forget(sessionId);
    }
    return answer;
  }

  async list() {
    const terminals = await this.line.call<Answer<"terminal.list">>("terminal.list", {}, attachMs);
    return { success: true, terminals };
  }

  onData(listener: (output: ShellOutput) => void): Disposer {
    return this.outputs.add(listener);
  }

  onExit(listener: (sessionId: string, exitCode: number) => void): Disposer {
    return this.exits.add(({ sessionId, exitCode }) => listener(sessionId, exitCode));
  }

  noteOutput(output: ShellOutput) {
    this.outputs.send(output);
  }

  noteExit(sessionId: string, exitCode: number) {
    this.exits.send({ sessionId, exitCode });
    // Whoever has only read along, as with a command of the agent, reads on.
    if (this.typedIn.has(sessionId)) this.closeTabs(sessionId);
    this.forget(sessionId);
  }

  private closeTabs(sessionId: string) {
    this.runtime.panes.closeSessionTabs("terminal", sessionId);
  }

  private forget(sessionId: string) {
    this.typedIn.delete(sessionId);
    void this.change(deleteTerminalSession(sessionId));
  }

  /** The shell runs or ends whether or not its row can be written. */
  private async change(statement: Statement): Promise<void> {
    await this.runtime.db.execute(...statement).catch(() => {});
  }
}
