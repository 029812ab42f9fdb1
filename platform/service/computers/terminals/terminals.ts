import { z } from "zod";
import type { ComputerMethods } from "#shared/types/computer-line.ts";
import {
  type TerminalNews,
  type TerminalRequest,
  terminalChannel,
} from "#shared/types/terminal.ts";
import type { ServiceParts } from "../../parts.ts";
import type { MuxPage } from "../../realtime/tool-channel.ts";
import { forPeople } from "../../spaces/require-member.ts";
import type { ComputerLine } from "../computer-line.ts";
import { computerOf, isKeptFromDevice } from "../refusals.ts";
import {
  hungUp,
  type SessionKeeper,
  type ShellCall,
  type ShellStart,
  TerminalSession,
} from "./terminal-session.ts";

const sessionId = z.string();
const length = z.number();

const terminalRequest: z.ZodType<TerminalRequest> = z.discriminatedUnion("type", [
  z.object({
    type: z.literal("terminal:create"),
    id: z.string().min(1),
    computerId: z.string(),
    cwd: z.string(),
    shell: z.string(),
    openMode: z.enum(["create", "attach"]),
  }),
  z.object({ type: z.literal("terminal:attach"), sessionId }),
  z.object({
    type: z.literal("terminal:input"),
    sessionId,
    data: z.string(),
    from: z.string().optional(),
    count: z.number().optional(),
  }),
  z.object({
    type: z.literal("terminal:resize"),
    sessionId,
    cols: length,
    rows: length,
    colors: z.array(z.string()).optional(),
  }),
  z.object({ type: z.literal("terminal:kill"), sessionId }),
  z.object({ type: z.literal("terminal:detach"), sessionId }),
]);

type OpenRequest = Extract<TerminalRequest, { type: "terminal:create" | "terminal:attach" }>;
type CallRequest = Extract<TerminalRequest, { type: `terminal:${"input" | "resize" | "kill"}` }>;

const methods = {
  "terminal:input": "terminal.input",
  "terminal:resize": "terminal.resize",
  "terminal:kill": "terminal.kill",
} as const;

/** For pages that were away when a shell ended. */
const maxKnownEnds = 1000;

/** After a restart of this service, pages can be back before the computers whose shells they show. */
const returnMs = 30_000;

type Parts = Pick<
  ServiceParts,
  | "callers"
  | "clock"
  | "computerLifecycle"
  | "computers"
  | "connectedComputers"
  | "database"
  | "hostedComputers"
  | "openedShells"
  | "rows"
  | "spaces"
  | "users"
>;

/** The channel on which pages open the shells of their space's computers. A shell outlives all who show it. */
export class Terminals implements SessionKeeper {
  private readonly sessions = new Map<string, TerminalSession>();
  /** What a page has sent for a session before it asked for that. */
  private readonly early = new WeakMap<MuxPage, Map<string, ShellCall[]>>();
  private readonly ends = new Map<string, number>();

  constructor(private readonly parts: Parts) {
    const { callers, computers, connectedComputers, hostedComputers } = parts;
    callers.onLeave((memberships) => {
      for (const { computer_id, space_id } of memberships) {
        if (computer_id) this.close(String(space_id), String(computer_id));
      }
    });
    connectedComputers.onConnect((line) => this.follow(line));
    connectedComputers.onDisconnect(({ computerId }) => {
      const isStopped = hostedComputers.has(computerId) && !hostedComputers.isOn(computerId);
      // Any other program may only have lost its connection.
      if (!isStopped && computers.read(computerId)) return;
      for (const session of this.sessionsOn(computerId)) if (session.isSeen) session.end(hungUp);
    });
  }

  async receive(page: MuxPage, frame: unknown): Promise<void> {
    const { data: request } = terminalRequest.safeParse(frame);
    if (!request) return;
    const obstacle = await page.obstacleToComputers();
    const isMember = this.parts.spaces.hasMember(page.spaceId, page.identity);
    const refusal = isMember
      ? (obstacle ?? this.obstacleTo(page, request))
      : "You do not belong to this space any more.";
    switch (request.type) {
      case "terminal:create":
      case "terminal:attach":
        return refusal ? refuse(page, request, refusal) : this.open(page, request);
      case "terminal:detach":
        return this.sessions.get(request.sessionId)?.leave(page);
      default:
        if (!refusal) this.pass(page, request);
    }
  }

  /** Starts a shell on a computer of the page's space. */
  start(page: MuxPage, id: string, computerId: string, start: Omit<ShellStart, "openedBy">): void {
    const session = this.add(id, page.spaceId, computerId);
    void session.join(page, { ...start, openedBy: page.identity });
  }

  /** Of a shell that has ended a short while ago. */
  exitCodeOf(id: string): number | undefined {
    return this.ends.get(id);
  }

  /** Its socket has closed. */
  remove(page: MuxPage): void {
    for (const session of this.sessions.values()) session.leave(page);
  }

  async reach(
    { id, computerId }: TerminalSession,
    onWaking: () => void,
  ): Promise<ComputerLine | undefined> {
    const { computerLifecycle, connectedComputers, hostedComputers, rows } = this.parts;
    if (connectedComputers.isClosed) return;
    if (!hostedComputers.has(computerId)) {
      const hasStarted = rows.read("terminal_sessions", id) !== null;
      return connectedComputers.waitFor(computerId, hasStarted ? returnMs : 0);
    }
    await computerLifecycle.wakeIfOff(computerId, onWaking).catch(() => {});
    return hostedComputers.reach(computerId);
  }

  paramsFor({ computerId, spaceId }: TerminalSession, start: ShellStart): object {
    const { hostedComputers } = this.parts;
    const { command, cwd, env, name, shell } = start;
    const params = { cwd, shell, name: name ?? shell, command, env };
    if (!hostedComputers.has(computerId)) return params;
    return hostedComputers.paramsFor(computerId, spaceId, "terminal.spawn", params);
  }

  onStarted(session: TerminalSession, start: ShellStart, line: ComputerLine) {
    const { clock, openedShells, rows } = this.parts;
    const { cwd, name, openedBy, shell, toolCallId } = start;
    const { id, spaceId, computerId } = session;
    this.ends.delete(id);
    const now = clock.now();
    rows.write("terminal_sessions", id, {
      space_id: spaceId,
      computer_id: computerId,
      cwd: cwd || null,
      shell: name ?? shell,
      owner_type: "user",
      tool_call_id: toolCallId ?? null,
      created_at: now,
      updated_at: now,
    });
    openedShells.note(line, { id, spaceId, openedBy });
  }

  onEnded(session: TerminalSession, exitCode?: number): void {
    const { id } = session;
    if (exitCode !== undefined) {
      this.ends.set(id, exitCode);
      const [oldest = ""] = this.ends.keys();
      if (this.ends.size > maxKnownEnds) this.ends.delete(oldest);
    }
    if (!session.isAwaited) this.sessions.delete(id);
    if (this.parts.rows.read("terminal_sessions", id)) {
      this.parts.rows.write("terminal_sessions", id, null);
    }
  }

  private obstacleTo({ identity }: MuxPage, request: TerminalRequest): string | null {
    const asked = request.type === "terminal:create" ? request.computerId : "";
    const computerId = this.find(idOf(request))?.computerId ?? asked;
    return isKeptFromDevice(this.parts, identity, computerId) ? forPeople().message : null;
  }

  private open(page: MuxPage, request: OpenRequest) {
    const id = idOf(request);
    const isNew = request.type === "terminal:create";
    const isGone = !isNew && !this.find(id) && this.parts.rows.hasKnown("terminal_sessions", id);
    const exitCode = this.ends.get(id) ?? (isGone ? hungUp : undefined);
    if (exitCode !== undefined) {
      return tell(page, { type: "terminal:exit", sessionId: id, exitCode });
    }
    if (isNew && !this.find(id)) this.add(id, page.spaceId, request.computerId);
    const session = this.find(id);
    if (session?.spaceId !== page.spaceId) {
      return refuse(page, request, "There is no such terminal in this space.");
    }
    if (!computerOf(this.parts, page.spaceId, session.computerId)) {
      this.sessions.delete(id);
      return refuse(page, request, "There is no such computer in this space.");
    }
    const early = this.early.get(page);
    for (const call of early?.get(id) ?? []) session.pass(call);
    early?.delete(id);
    const { identity: openedBy } = page;
    void session.join(page, isNew ? { cwd: request.cwd, openedBy, shell: request.shell } : null);
  }

  private pass(page: MuxPage, request: CallRequest) {
    const { type, sessionId: id, ...params } = request;
    const call: ShellCall = { method: methods[type], params };
    if (request.type === "terminal:input" && request.count !== undefined) {
      const { count } = request;
      call.onDone = () => tell(page, { type: "terminal:typed", sessionId: id, count });
    }
    const session = this.find(id);
    if (session?.spaceId === page.spaceId) return session.pass(call);
    const early = this.early.get(page) ?? new Map<string, ShellCall[]>();
    this.early.set(page, early.set(id, [...(early.get(id) ?? []), call]));
  }

  /** A terminal that was there before this service is known by its row. */
  private find(id: string): TerminalSession | undefined {
    const known = this.sessions.get(id);
    const row = known ? null : this.parts.rows.read("terminal_sessions", id);
    return row ? this.add(id, String(row.space_id), String(row.computer_id)) : known;
  }

  private add(id: string, spaceId: string, computerId: string): TerminalSession {
    const session = new TerminalSession(id, spaceId, computerId, this);
    this.sessions.set(id, session);
    return session;
  }

  /** The computer has left the space, whose members follow none of its shells any more. */
  private close(spaceId: string, computerId: string) {
    const sessions = this.sessionsOn(computerId).filter((session) => session.spaceId === spaceId);
    for (const session of sessions) session.close();
  }

  private sessionsOn(computerId: string): TerminalSession[] {
    return [...this.sessions.values()].filter((session) => session.computerId === computerId);
  }

  /** Its shells may have ended while nobody heard of it, or it may be another program. */
  private follow(line: ComputerLine) {
    const { computerId } = line;
    line.onShell((event) => this.sessions.get(event.sessionId)?.hear(event));
    const sql = "SELECT id FROM terminal_sessions WHERE computer_id = ?";
    for (const { id } of this.parts.database.all(sql, [computerId])) this.find(String(id));
    const known = this.sessionsOn(computerId).filter((session) => {
      return session.isSeen || !session.isAwaited;
    });
    if (known.length === 0) return;
    line.ask("terminal.list", {}, (answer) => {
      if (!answer || "error" in answer) return;
      const list = answer.result as ComputerMethods["terminal.list"]["result"];
      const running = new Set(list.map(({ id }) => id));
      for (const session of known) {
        if (running.has(session.id)) session.followOn(line);
        else if (session.isSeen) session.end(hungUp);
        // A page that comes back after this service did gets a new shell in its place.
        else this.onEnded(session);
      }
    });
  }
}

function idOf(request: TerminalRequest): string {
  return request.type === "terminal:create" ? request.id : request.sessionId;
}

function refuse(page: MuxPage, request: OpenRequest, error: string) {
  tell(page, { type: "terminal:error", sessionId: idOf(request), error });
}

function tell(page: MuxPage, news: TerminalNews) {
  void page.send(terminalChannel, news);
}
