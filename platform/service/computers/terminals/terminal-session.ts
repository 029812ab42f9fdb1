import { mayBeDone } from "#shared/types/chat.ts";
import type { ComputerMethods } from "#shared/types/computer-line.ts";
import {
  type TerminalLifecyclePhase,
  type TerminalNews,
  terminalChannel,
} from "#shared/types/terminal.ts";
import type { MuxPage } from "../../realtime/tool-channel.ts";
import type { ComputerLine, ShellEvent } from "../computer-line.ts";
import { computerIsOffline } from "../refusals.ts";

/** The exit code of a shell whose computer has ended: that of one that has lost its terminal. */
export const hungUp = 129;

/** What the agent is told of one. */
export const unheardEnd = `was cut off, or nobody heard its end. ${mayBeDone}`;

/** The computer hears what was taken only now and then. */
const takenStep = 25_000;

export interface ShellCall {
  method: "terminal.input" | "terminal.resize" | "terminal.kill";
  params: object;
  onDone?(): void;
}

export interface ShellStart {
  /** Empty for the computer's home. */
  cwd: string;
  shell: string;
  /** In lists, in place of the shell's. */
  name?: string;
  /** Whoever asks for it. */
  openedBy: string;
  /** By which an agent has opened it, to type there. */
  toolCallId?: string;
  /** The shell carries it out, and ends with it. */
  command?: string;
  env?: Record<string, string>;
}

export interface SessionKeeper {
  /** The connection to the session's computer, which is woken for it; `onWaking` hears when that takes a while. */
  reach(session: TerminalSession, onWaking: () => void): Promise<ComputerLine | undefined>;
  /** Parameters of "terminal.spawn". */
  paramsFor(session: TerminalSession, start: ShellStart): object;
  onStarted(session: TerminalSession, start: ShellStart, line: ComputerLine): void;
  /** There is no such shell, or none any more. */
  onEnded(session: TerminalSession, exitCode?: number): void;
}

/** A shell on some computer, and the pages that show it. */
export class TerminalSession {
  private readonly viewers = new Set<MuxPage>();
  /** They await the screen, which has all that is written until then. Of each only the newest attempt counts. */
  private readonly joining = new Map<MuxPage, symbol>();
  /** Over which the shell was seen last. */
  private line: ComputerLine | null = null;
  private takenAt = 0;
  /** What is done as soon as the shell runs. */
  private waiting: ShellCall[] = [];

  constructor(
    readonly id: string,
    readonly spaceId: string,
    readonly computerId: string,
    private readonly keeper: SessionKeeper,
  ) {}

  /** This service has heard of its shell from the computer. */
  get isSeen(): boolean {
    return this.line !== null;
  }

  /** Some page is still to be shown it. */
  get isAwaited(): boolean {
    return this.joining.size > 0;
  }

  /** Shows the shell to a page. With `start` one is started if none runs. */
  async join(page: MuxPage, start: ShellStart | null): Promise<void> {
    const attempt = Symbol();
    const isCurrent = () => this.joining.get(page) === attempt;
    this.viewers.delete(page);
    this.joining.set(page, attempt);
    const line = await this.keeper.reach(this, () => this.tellPhase(page, "waking_sandbox"));
    if (!isCurrent()) return;
    if (!line) return this.refuse(page, computerIsOffline);

    this.tellPhase(page, start ? "starting_terminal" : "opening_terminal");
    // So the screen comes in the size of the page.
    const size = this.waiting.findLast(({ method }) => method === "terminal.resize");
    if (size) this.call(line, size);
    const params = { ...(start && this.keeper.paramsFor(this, start)), sessionId: this.id };
    line.ask(start ? "terminal.spawn" : "terminal.attach", params, (answer) => {
      if (!answer) {
        // The computer may come back. What it has begun it shall not do twice.
        if (isCurrent()) void this.join(page, start?.command ? null : start);
      } else if ("error" in answer) {
        if (isCurrent()) this.refuse(page, answer.error);
      } else {
        const { success, data, error } = answer.result as Joined;
        if (!success) return this.noteMissing(page, start ? (error ?? "") : null);
        if (start && !data) this.keeper.onStarted(this, start, line);
        this.noteJoined(line, data, isCurrent() ? page : null);
      }
    });
  }

  /** The shell goes on. */
  leave(page: MuxPage) {
    if (this.viewers.delete(page) || this.joining.delete(page)) this.restIfUnseen();
  }

  /** The shell runs, and its computer has a new connection. */
  followOn(line: ComputerLine) {
    this.noteRunning(line);
    for (const page of [...this.viewers]) void this.join(page, null);
    this.restIfUnseen();
  }

  /** Calls are done in their order, and as soon as the shell runs. */
  pass(call: ShellCall) {
    if (this.line?.isOpen) this.call(this.line, call);
    else this.waiting.push(call);
  }

  hear(event: ShellEvent) {
    const { id: sessionId } = this;
    if (event.type === "terminal.exit") return this.end(event.exitCode);
    const { at, data } = event;
    const told = this.tellViewers(
      event.type === "terminal.replay"
        ? { type: "terminal:replay", sessionId, data: [data] }
        : { type: "terminal:output", sessionId, data },
    );
    void told.then(() => this.noteTaken(at));
  }

  /** Who awaits the screen gets that first: the computer tells of the end once more. */
  end(exitCode: number) {
    void this.tellViewers({ type: "terminal:exit", sessionId: this.id, exitCode });
    this.viewers.clear();
    this.keeper.onEnded(this, exitCode);
  }

  /** For all who show it. The shell may go on without them. */
  close() {
    this.joining.clear();
    this.end(hungUp);
    this.restIfUnseen();
  }

  private noteJoined(line: ComputerLine, data: string[] | undefined, page: MuxPage | null) {
    if (page) {
      this.joining.delete(page);
      this.viewers.add(page);
      if (data) void this.tell(page, { type: "terminal:replay", sessionId: this.id, data });
      this.tellPhase(page, "connected");
    }
    this.noteRunning(line);
    this.restIfUnseen();
  }

  /** It could not be started, or has ended while nobody heard of it. */
  private noteMissing(page: MuxPage, error: string | null) {
    if (error !== null) {
      this.refuse(page, error);
      return this.keeper.onEnded(this);
    }
    this.joining.delete(page);
    this.viewers.add(page);
    this.end(hungUp);
  }

  private noteRunning(line: ComputerLine) {
    this.line = line;
    for (const call of this.waiting.splice(0)) this.call(line, call);
  }

  /** The computer then tells only of the end. */
  private restIfUnseen() {
    if (this.viewers.size + this.joining.size > 0) return;
    this.line?.ask("terminal.detach", { sessionId: this.id });
  }

  /** What has left for every page. Else it would pile up here for a slow one. */
  private noteTaken(at: number) {
    if (at > this.takenAt && at < this.takenAt + takenStep) return;
    this.takenAt = at;
    this.line?.ask("terminal.taken", { sessionId: this.id, at });
  }

  private refuse(page: MuxPage, error: string) {
    this.joining.delete(page);
    void this.tell(page, { type: "terminal:error", sessionId: this.id, error });
  }

  /** A call that got lost with the connection is done on the next one. */
  private call(line: ComputerLine, call: ShellCall) {
    line.ask(call.method, { ...call.params, sessionId: this.id }, (answer) => {
      if (answer) call.onDone?.();
      else this.waiting.push(call);
    });
  }

  private tellPhase(page: MuxPage, phase: TerminalLifecyclePhase) {
    void this.tell(page, { type: "terminal:lifecycle", sessionId: this.id, phase });
  }

  private tellViewers(news: TerminalNews): Promise<unknown> {
    return Promise.all([...this.viewers].map((page) => this.tell(page, news)));
  }

  private tell(page: MuxPage, news: TerminalNews): Promise<void> {
    return page.send(terminalChannel, news);
  }
}

type Joined = ComputerMethods["terminal.spawn"]["result"];
