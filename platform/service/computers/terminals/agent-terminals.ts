import { randomUUID } from "node:crypto";
import { type TerminalNews, terminalChannel } from "#shared/types/terminal.ts";
import type { TimerClock } from "../../contract.ts";
import type { ServiceParts } from "../../parts.ts";
import type { MuxPage } from "../../realtime/tool-channel.ts";
import { Refusal } from "../../refusal.ts";
import { obstacleToCaller, requireReach, workFor } from "../current-caller.ts";
import type { ShellStart } from "./terminal-session.ts";
import { newLines, WrittenText, withJobs } from "./written-text.ts";

type Parts = Pick<ServiceParts, "clock" | "rows" | "terminals">;

/** In whose name the agent acts, and where. */
export interface TerminalUser {
  userId: string;
  spaceId: string;
}

export type AgentShellStart = Omit<ShellStart, "openedBy" | "shell">;

/** Of shells that have ended, the agent may still read what they wrote. */
const maxKnown = 50;

/** A program is taken to wait for input when it has written nothing for so long. */
const restMs = 400;

/** The terminals that the agent has opened or looked at. It sees each as a page does, so users can watch the same. */
export class AgentTerminals {
  private readonly known = new Map<string, AgentTerminal>();
  private readonly listeners: ((terminal: AgentTerminal) => void)[] = [];

  constructor(private readonly parts: Parts) {}

  /** Hears of each one that has ended. */
  onEnd(listener: (terminal: AgentTerminal) => void): void {
    this.listeners.push(listener);
  }

  start(user: TerminalUser, computerId: string, start: AgentShellStart): AgentTerminal {
    requireReach();
    const terminal = this.add(user, randomUUID(), computerId);
    const command = start.command && withJobs(start.command);
    const shell = { shell: "bash", ...start, command };
    this.parts.terminals.start(terminal.page, terminal.id, computerId, shell);
    return terminal;
  }

  /** Any terminal of the space. */
  find(user: TerminalUser, id: string): AgentTerminal {
    requireReach();
    const known = this.known.get(id);
    if (known?.page.spaceId === user.spaceId) return known;
    const row = this.parts.rows.read("terminal_sessions", id);
    if (!row || row.space_id !== user.spaceId) {
      throw new Refusal(404, `There is no terminal "${id}" any more.`);
    }
    const terminal = this.add(user, id, String(row.computer_id));
    terminal.attach();
    return terminal;
  }

  /** Where a terminal runs. Its row comes only once that computer has answered. */
  computerOf(id: string): string {
    const row = this.parts.rows.read("terminal_sessions", id);
    return this.known.get(id)?.computerId ?? String(row?.computer_id);
  }

  /** Ends a command, but nothing that it has left behind "&". */
  async endCommand(user: TerminalUser, id: string): Promise<void> {
    const terminal = this.findOwn(user, id);
    await terminal?.isShown;
    // One that could not be reached is ended as soon as it can.
    if (terminal?.exitCode === null && terminal.commandCode === null) terminal.kill();
  }

  /** Presses Control+C in a shell that an agent has opened. In those of users it would not be asked for. */
  interrupt(user: TerminalUser, id: string): void {
    if (this.parts.rows.read("terminal_sessions", id)?.tool_call_id) {
      this.findOwn(user, id)?.type("\x03");
    }
  }

  /** What the agent has begun may be ended from anywhere. */
  private findOwn(user: TerminalUser, id: string): AgentTerminal | null {
    try {
      return workFor(null, () => this.find(user, id));
    } catch (error) {
      if (error instanceof Refusal) return null;
      throw error;
    }
  }

  private add({ userId, spaceId }: TerminalUser, id: string, computerId: string): AgentTerminal {
    const { clock, terminals } = this.parts;
    const obstacle = obstacleToCaller();
    const page: MuxPage = {
      identity: userId,
      spaceId,
      obstacleToComputers: async () => obstacle,
      send: (channel, news) =>
        channel === terminalChannel ? terminal.hear(news as TerminalNews) : Promise.resolve(),
    };
    const terminal = new AgentTerminal(id, computerId, page, {
      clock,
      ask: (request) => void terminals.receive(page, request),
      onEnd: () => {
        for (const listener of this.listeners) listener(terminal);
      },
    });
    this.known.set(id, terminal);
    const ended = [...this.known.values()].filter(({ hasEnded }) => hasEnded);
    if (ended.length > maxKnown) this.known.delete(ended[0]?.id ?? "");
    return terminal;
  }
}

interface TerminalParts {
  clock: TimerClock;
  ask(request: object): void;
  onEnd(): void;
}

/** One terminal, as the agent sees it. */
export class AgentTerminal {
  /** Null while it runs. */
  exitCode: number | null = null;
  /** Why it could not be opened. */
  error: string | null = null;
  private readonly written = new WrittenText();
  /** As the agent has seen it last. */
  private seenText = "";
  private seenCode: number | null = null;
  /** The lines that were typed last. */
  typed: string[] = [];
  private textBeforeTyped = "";
  /** Of the times that a shell was done with what was typed, so many were told. */
  private toldDone = 0;
  /** What stood left of the cursor when something was typed. These are the usual ones of shells. */
  private readonly prompts = new Set(["$ ", "# "]);
  /** Nobody was told yet that the program is done with what was typed last. */
  private isPromptNews = false;
  /** By which the shell knows what comes once more after a broken line. */
  private readonly inputId = randomUUID();
  private typedCount = 0;
  private arrivedCount = 0;
  private readonly waiting = new Set<() => void>();
  /** Settles once it is known what it shows, or that it can't be reached. */
  readonly isShown: Promise<void>;
  private noteShown = () => {};

  constructor(
    readonly id: string,
    readonly computerId: string,
    readonly page: MuxPage,
    private readonly parts: TerminalParts,
  ) {
    this.isShown = new Promise((resolve) => {
      this.noteShown = resolve;
    });
  }

  get hasEnded(): boolean {
    return this.exitCode !== null || this.error !== null;
  }

  /** How its command has ended, while what that has started behind "&" goes on; else null. */
  get commandCode(): number | null {
    return this.written.commandCode;
  }

  /** The agent hasn't seen yet that its command has ended. */
  get hasNewEnd(): boolean {
    return this.commandCode !== this.seenCode;
  }

  /**
   * Whether a shell is done with what was typed. Each time is told once: of two lines that were typed together, the second
   * is still under way after the first. Behind `ssh` and `sudo`, and in other programs, none says so, but their prompt is
   * there again.
   */
  takeDone(isQuiet: boolean): boolean {
    const hasSaidSo = this.toldDone < this.written.doneCount;
    if (hasSaidSo) this.toldDone++;
    else if (!isQuiet || !this.isPromptNews || !this.isAtPrompt) return false;
    this.isPromptNews = false;
    return true;
  }

  private get isAtPrompt(): boolean {
    return this.prompts.has(this.written.beforeCursor) && this.answer !== "";
  }

  /** An editor or a dialog has drawn its screen, and will not end by itself. */
  get isFullScreen(): boolean {
    return this.written.isFullScreen;
  }

  /** A program waits for an answer, and the agent hasn't seen to what. */
  get hasNewQuestion(): boolean {
    return this.written.isQuestion && this.text !== this.seenText;
  }

  /** Its computer has taken all that was typed here. */
  get hasTakenInput(): boolean {
    return this.arrivedCount === this.typedCount;
  }

  get text(): string {
    return this.written.text;
  }

  /** Whether such a text begins where the terminal remembers nothing more of what it showed before. */
  isCut(text: string): boolean {
    return this.written.isFull && text === this.text;
  }

  /** What came since something was typed, with that. */
  get answer(): string {
    return newLines(this.textBeforeTyped, this.text);
  }

  /** What it shows since the last look. */
  look(): string {
    const { seenText, text } = this;
    this.seenText = text;
    this.seenCode = this.commandCode;
    return newLines(seenText, text);
  }

  attach(): void {
    this.parts.ask({ type: "terminal:attach", sessionId: this.id });
    // What its screen brings along was done before.
    void this.isShown.then(() => {
      this.toldDone = this.written.doneCount;
    });
  }

  type(data: string): void {
    this.textBeforeTyped = this.text;
    this.toldDone = this.written.doneCount;
    if (this.written.beforeCursor) this.prompts.add(this.written.beforeCursor);
    this.isPromptNews = true;
    this.typed = data.split(/[\r\n]+/);
    const mark = { from: this.inputId, count: ++this.typedCount };
    this.parts.ask({ type: "terminal:input", sessionId: this.id, data, ...mark });
  }

  kill(): void {
    this.parts.ask({ type: "terminal:kill", sessionId: this.id });
  }

  /**
   * Settles when the condition holds or the terminal has ended, or else after the time. The condition is told when nothing was
   * written for a moment. While much is written, one that takes long to look at is looked at once in `pauseMs`.
   */
  async until(
    isReached: (isQuiet: boolean) => boolean,
    ms: number,
    signal: AbortSignal,
    pauseMs = 0,
  ): Promise<void> {
    const { clock } = this.parts;
    let isOver = false;
    let isQuiet = false;
    const cancel = clock.after(ms, () => {
      isOver = true;
      this.wake();
    });
    signal.addEventListener("abort", this.wake);
    while (!isOver && !signal.aborted && !this.hasEnded && !isReached(isQuiet)) {
      let cancelRest = () => {};
      await new Promise<void>((resolve) => {
        this.waiting.add(resolve);
        const noteRest = () => {
          isQuiet = true;
          resolve();
        };
        // It is told once.
        if (!isQuiet) cancelRest = clock.after(restMs, noteRest);
        isQuiet = false;
      });
      cancelRest();
      const goesOn = pauseMs > 0 && !isOver && !isQuiet && !this.hasEnded;
      if (goesOn) await new Promise<void>((resolve) => clock.after(pauseMs, resolve));
    }
    signal.removeEventListener("abort", this.wake);
    cancel();
  }

  /** Settles when all that was typed has arrived, and nothing was written for a moment. */
  rest(ms: number, signal: AbortSignal): Promise<void> {
    return this.until((isQuiet) => isQuiet && this.hasTakenInput, ms, signal);
  }

  async hear(news: TerminalNews): Promise<void> {
    if (news.type === "terminal:output") await this.written.add(news.data);
    if (news.type === "terminal:replay") await this.written.add(news.data.join(""));
    if (news.type === "terminal:typed") this.arrivedCount = news.count;
    if (news.type === "terminal:lifecycle" && news.phase === "connected")
      await this.finishShowing();
    if (news.type === "terminal:exit" || news.type === "terminal:error") {
      await this.finishShowing();
      if (this.hasEnded) return;
      if (news.type === "terminal:exit") this.exitCode = news.exitCode;
      else this.error = news.error;
      this.parts.onEnd();
    }
    this.wake();
  }

  private async finishShowing() {
    await this.written.add("");
    this.noteShown();
  }

  private readonly wake = () => {
    for (const resolve of this.waiting) resolve();
    this.waiting.clear();
  };
}
