import {
  type TerminalNews,
  type TerminalRequest,
  type TerminalSessionSpec,
  terminalChannel,
} from "../../../types/terminal.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { ShellLink, ShellListener, ShellPlace } from "./shell-link.ts";

interface Session {
  listener: ShellListener;
  place: ShellPlace;
  /** Sent again on each new socket; null once the shell has ended. */
  opening: TerminalRequest | null;
  /** What the shell has not confirmed yet. A line may end without a word, and with it what was sent last. */
  typed: Extract<TerminalRequest, { type: "terminal:input" }>[];
  /** "lost" from a new socket on until the same shell shows its screen. What was typed meanwhile runs in no other. */
  shell: "awaited" | "there" | "lost";
}

/** Reaches the shells of the space's computers by way of the service. */
export class TerminalChannel {
  private readonly sessions = new Map<string, Session>();
  private isRegistered = false;

  constructor(private readonly runtime: AppRuntime) {}

  close() {
    this.runtime.mux.unregisterChannel(terminalChannel);
    this.isRegistered = false;
    this.sessions.clear();
  }

  /** What is typed from now on counts, also when the service can't be reached yet. */
  open(spec: TerminalSessionSpec, place: ShellPlace, listener: ShellListener): ShellLink {
    const { id } = spec;
    const opening: TerminalRequest =
      spec.openMode === "attach"
        ? { type: "terminal:attach", sessionId: id }
        : { type: "terminal:create", ...spec };
    const session: Session = { listener, place, opening, typed: [], shell: "awaited" };
    const from = crypto.randomUUID();
    let count = 0;
    this.register();
    this.sessions.set(id, session);
    this.sendOpening(id, session);
    listener.onLine(this.runtime.mux.isReady);
    return {
      input: (data) => {
        const input = {
          type: "terminal:input",
          sessionId: id,
          data,
          from,
          count: ++count,
        } as const;
        session.typed.push(input);
        // Else it goes with all the rest, once there is a line.
        if (this.runtime.mux.isReady && session.shell !== "lost") this.send(input);
      },
      adapt: () => this.adapt(id, place),
      kill: () => {
        session.opening = null;
        this.send({ type: "terminal:kill", sessionId: id });
      },
      close: () => {
        if (this.sessions.get(id) !== session) return;
        this.sessions.delete(id);
        this.send({ type: "terminal:detach", sessionId: id });
      },
    };
  }

  private register() {
    if (this.isRegistered) return;
    this.isRegistered = true;
    this.runtime.mux.registerChannel(terminalChannel, {
      onJson: (message) => this.receive(message as TerminalNews),
      onReconnect: () => {
        for (const [id, session] of this.sessions) {
          this.sendOpening(id, session);
          if (session.shell === "awaited") this.sendTyped(session);
          else session.shell = "lost";
        }
        this.tellOfLine(true);
      },
      onDisconnect: () => this.tellOfLine(false),
    });
  }

  private sendTyped({ typed }: Session) {
    for (const input of typed) this.send(input);
  }

  private tellOfLine(isUp: boolean) {
    for (const { listener } of this.sessions.values()) listener.onLine(isUp);
  }

  /** The size goes first: the screen comes as it is then. */
  private sendOpening(id: string, { opening, place }: Session) {
    if (!opening) return;
    this.adapt(id, place);
    this.send(opening);
  }

  private adapt(id: string, { view }: ShellPlace) {
    if (view) this.send({ type: "terminal:resize", sessionId: id, ...view });
  }

  private receive(news: TerminalNews) {
    const session = this.sessions.get(news.sessionId);
    if (!session) return;
    const { listener } = session;
    switch (news.type) {
      case "terminal:output":
        return listener.onOutput(news.data);
      case "terminal:replay":
        if (session.shell === "lost") this.sendTyped(session);
        session.shell = "there";
        return listener.onReplay(news.data);
      case "terminal:typed":
        session.typed = session.typed.filter(({ count = 0 }) => count > news.count);
        return;
      case "terminal:lifecycle":
        if (news.phase === "connected") {
          if (session.shell === "lost") session.typed = [];
          session.shell = "there";
        }
        return listener.onPhase(news.phase);
      case "terminal:exit":
        forgetShell(session);
        return listener.onExit(news.exitCode);
      case "terminal:error":
        forgetShell(session);
        return listener.onError(news.error);
    }
  }

  private send(request: TerminalRequest) {
    this.runtime.mux.sendJson(terminalChannel, request);
  }
}

function forgetShell(session: Session) {
  session.opening = null;
  session.typed = [];
}
