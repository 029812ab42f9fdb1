import type { SyncDatabaseOptions } from "#shared/sync/engine.ts";
import { pageBuild } from "#shared/sync/page-build.ts";
import { sqlFunctions } from "#shared/sync/sql-functions.ts";
import { type EngineAccess, type EngineSession, type EngineWindow, notices } from "../session.ts";
import { type BoardMessage, type Edition, fileName, isOutdated, windowLock } from "./board.ts";
import { CallLine, type Line } from "./calls.ts";
import { hostInTurn } from "./host-turn.ts";
import type { OwnHost } from "./own-host.ts";

/** After a start that failed here, other windows have so long to take the file's lock. */
const restartMs = 1_000;

/** The window, this one or another, whose worker runs the core. */
interface Host {
  id: string;
  /** Asks for a session; the first message on the line says that it is open. */
  openLine(): Line;
  /** Resolves when another host has taken its place, or with the reason why it could not start. */
  ended: Promise<unknown>;
  end(reason?: unknown): void;
}

/** Safari keeps the page that a user leaves for the way back, but neither its locks nor the worker of its database. */
function comeBack({ persisted }: PageTransitionEvent) {
  if (persisted) location.reload();
}

/**
 * One window's way to the core of a database file: over the window that hosts it, or in a worker of its
 * own from the moment that this window has the file's lock.
 */
export class HostAccess implements EngineAccess {
  private readonly windowId = crypto.randomUUID();
  private readonly name: string;
  private readonly edition: Edition;
  private readonly board: BroadcastChannel;
  private readonly closing = new AbortController();
  private readonly closed = new Promise<void>((resolve) => {
    this.closing.signal.addEventListener("abort", () => resolve());
  });
  private host: Host | undefined;
  private waiting: ((host: Host) => void)[] = [];
  private hadSession = false;
  /** Ends this window's turn as the host in favour of a window with a newer program. */
  private stepAside: ((newerWindowId: string) => void) | undefined;
  /** Resolves when that window has gone. */
  private newerWindowGone: Promise<unknown> | undefined;

  constructor(private readonly options: SyncDatabaseOptions) {
    this.name = fileName(options.database.dbFilename);
    const schema = JSON.stringify([options.schema, Object.keys(sqlFunctions)]);
    this.edition = { schema, build: pageBuild(), loadedAt: performance.timeOrigin };
    this.board = new BroadcastChannel(this.name);
    addEventListener("pageshow", comeBack, { signal: this.closing.signal });
    void this.takeTurns();
    void this.followOthers();
  }

  async openSession(window: EngineWindow, lost: () => void): Promise<EngineSession> {
    const databaseCleared = (lost?: Error) => {
      window.databaseCleared(lost);
      this.close();
    };
    for (;;) {
      const host = this.host ?? (await new Promise<Host>((found) => this.waiting.push(found)));
      const line = host.openLine();
      const calls = new CallLine<EngineSession>(line, notices);
      const opened = new Promise<"opened">((resolve) => {
        line.onmessage = () => {
          calls.serve({ ...window, databaseCleared });
          resolve("opened");
        };
      });
      const outcome = await Promise.race([opened, host.ended]);
      if (outcome === "opened") {
        this.hadSession = true;
        void host.ended.then(lost);
        return calls.remote;
      }
      line.close();
      // A window that has worked with the database waits for a host that can open it.
      if (outcome && !this.hadSession) throw outcome;
    }
  }

  /** The window is done with the database; from now on another one may host it. */
  close() {
    this.closing.abort();
    this.board.close();
  }

  /** Hosts the file whenever it is this window's turn, until the database is closed. */
  private async takeTurns() {
    const { signal } = this.closing;
    while (!signal.aborted) {
      await hostInTurn(this.name, signal, (own) => this.runHost(own)).catch(() => {});
      await this.newerWindowGone;
      if (!signal.aborted) await new Promise((resolve) => setTimeout(resolve, restartMs));
    }
  }

  private async runHost(own: OwnHost) {
    this.follow(own.id, () => own.openLine(this.windowId));
    const outdated = new Promise<string>((resolve) => {
      this.stepAside = resolve;
    });
    try {
      // It may be at work for minutes, or hang, and whoever leaves would wait for the file.
      const given = this.closed.then(() => Promise.reject(new Error("The window has left")));
      await Promise.race([own.start(this.options, this.edition), given]);
    } catch (error) {
      own.end();
      this.host?.end(error);
      this.host = undefined;
      return;
    }
    let hasEnded = false;
    const ended = own.ended().then(() => {
      hasEnded = true;
    });
    const newer = await Promise.race([this.closed, outdated, ended]);
    // Nobody would answer a farewell. The file is free, and its next host tells all windows.
    if (hasEnded) return own.end();
    await own.close();
    if (newer) this.newerWindowGone = navigator.locks.request(windowLock(newer), () => {});
  }

  /** Learns from hosts in other windows that they are there. */
  private async followOthers() {
    const tell = (message: BoardMessage) => this.board.postMessage(message);
    const { windowId } = this;
    const { build = 0 } = this.edition;
    // A host takes a window whose lock is free for gone, so the lock comes first.
    await new Promise<void>((held) => {
      void navigator.locks.request(windowLock(windowId), () => {
        held();
        return this.closed;
      });
    });
    if (this.closing.signal.aborted) return;
    this.board.onmessage = ({ data }: MessageEvent<BoardMessage>) => {
      if (data.type === "outdated" && data.hostId === this.host?.id) {
        // A page of before builds had numbers takes any that was loaded earlier for older, and this one would wait for it.
        if ((data.build ?? 0) >= build) this.stepAside?.(data.windowId);
      }
      if (data.type !== "hosted") return;
      if (isOutdated(data.edition, this.edition)) {
        return tell({ type: "outdated", hostId: data.hostId, windowId, build });
      }
      this.follow(data.hostId, () => {
        const line = crypto.randomUUID();
        const channel = new BroadcastChannel(line);
        tell({ type: "open", windowId, line });
        return channel;
      });
    };
    tell({ type: "joined" });
  }

  private follow(id: string, openLine: () => Line) {
    if (this.host?.id === id) return;
    this.host?.end();
    let end: Host["end"] = () => {};
    const ended = new Promise<unknown>((resolve) => {
      end = resolve;
    });
    this.host = { id, openLine, ended, end };
    for (const found of this.waiting.splice(0)) found(this.host);
  }
}
