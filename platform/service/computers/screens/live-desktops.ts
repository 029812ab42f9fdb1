/*
 * Keeps the live sessions of hosted computers in memory, with a row for each that has its screen.
 * Creating one wakes the computer, takes or starts the screen that its sessions share, writes the
 * row and a second later gives out an address with a secret; a socket that brings this secret is
 * shown the screen. A session goes when it is ended, when its screen ends or when its computer is
 * gone. Each of these removes it from the map first, which later steps use to see whether it still
 * lives.
 */
import { randomBytes, randomUUID } from "node:crypto";
import { mkdtempSync } from "node:fs";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import type { WebSocket } from "ws";
import { findBrowser } from "#shared/device/chromium/browser-process.ts";
import { guardedFolder } from "#shared/device/process-guard.ts";
import { liveSessionNotReady } from "#shared/types/failure-codes.ts";
import type { LiveSessionNews } from "#shared/types/live-session.ts";
import type { ServiceParts } from "../../parts.ts";
import { Refusal } from "../../refusal.ts";
import { officeId } from "../hosted/office.ts";
import { NativeScreen } from "./native-screen.ts";
import { type Screen, type ScreenProtocol, screenSize } from "./screen.ts";
import { hasVncServer, VncScreen } from "./vnc-screen.ts";

/**
 * The secret follows directly, so the slash at the end has to stay.
 */
export const screenPath = "/ws/screen/";

const screenHasEnded = "The screen of this computer has ended.";

export const sessionHasEnded = "This live session has ended.";

/** A real machine takes its time, and pages have to wait for it. */
const preparationMs = 1000;

type Parts = Pick<
  ServiceParts,
  | "callers"
  | "clock"
  | "computerLifecycle"
  | "computers"
  | "connectedComputers"
  | "database"
  | "hostedComputers"
  | "rows"
  | "settings"
>;

/**
 * Goes through three stages: no screen, a screen without a secret, and both. `read` answers 409
 * until the third.
 */
interface LiveDesktop {
  id: string;
  spaceId: string;
  computerId: string;
  /** Null while it is being started. */
  screen: Screen | null;
  /** Whoever knows it sees the screen. Empty while it is not ready. */
  secret: string;
  /**
   * `show` adds a socket and its closing takes it out, so the size tells whether somebody is
   * watching.
   */
  viewers: Set<WebSocket>;
}

/** The live sessions of cloud computers. All that a computer has show its one screen, which ends with the last. */
export class LiveDesktops {
  /**
   * By session id.
   */
  private readonly sessions = new Map<string, LiveDesktop>();
  /**
   * By computer id. Holds the promise and not the screen, so that two sessions created at the same
   * time wait for one start.
   */
  private readonly screens = new Map<string, Promise<Screen>>();
  /**
   * By computer id. A choice stays for all later screens of the computer and does not touch one
   * that is running.
   */
  private readonly chosen = new Map<string, ScreenProtocol>();

  constructor(private readonly parts: Parts) {
    const { callers, computers, connectedComputers, hostedComputers } = parts;
    // A session without a secret is passed over: nobody has an address of it yet, and its first
    // one is still to come.
    callers.onLeave((memberships) => {
      const spaces = new Set(memberships.filter((row) => row.user_id).map((row) => row.space_id));
      for (const session of this.sessions.values()) {
        if (spaces.has(session.spaceId) && session.secret) this.changeAddress(session);
      }
    });
    connectedComputers.onDisconnect(({ computerId }) => {
      if (!this.serves(computerId)) return;
      // Still on and still known: only the connection broke, and the sessions go on.
      if (hostedComputers.isOn(computerId) && computers.read(computerId)) return;
      for (const session of this.sessions.values()) {
        // One that is still starting is left to `create`, which looks itself whether the computer
        // is on.
        const isShown = session.computerId === computerId && session.screen;
        if (isShown) this.forget(session, screenHasEnded);
      }
    });
  }

  /** The sessions of an earlier service have ended with it. */
  start(): void {
    const { database, rows } = this.parts;
    for (const { id, computer_id } of database.all("SELECT id, computer_id FROM live_sessions")) {
      if (this.serves(String(computer_id))) rows.write("live_sessions", String(id), null);
    }
  }

  close(): void {
    // Emptied first, so that a `create` under way finds its session gone, and a screen that ends
    // finds nothing to forget.
    this.sessions.clear();
    // Includes screens that are still starting, which close as soon as they are there. A failed
    // start needs nothing here, as whoever waits for it gets the error.
    for (const starting of this.screens.values()) {
      starting.then(
        (screen) => screen.close(),
        () => {},
      );
    }
  }

  /** Whether the computer has a screen of its own. */
  serves(computerId: string): boolean {
    return computerId !== officeId && this.parts.hostedComputers.has(computerId);
  }

  /** For the next screen of the computer. */
  choose(computerId: string, protocol: ScreenProtocol): void {
    this.chosen.set(computerId, protocol);
  }

  /** Where the programs of a computer can be seen; nothing without a session there that shows a display. */
  environmentOn(computerId: string): Record<string, string> | undefined {
    const sessions = [...this.sessions.values()];
    return sessions.find((one) => one.computerId === computerId)?.screen?.environment;
  }

  /** Wakes the computer for it. It is known at once, and its stream can be opened a second after the screen is there. */
  async create(spaceId: string, computerId: string, id: string = randomUUID()): Promise<object> {
    const { clock, computerLifecycle, hostedComputers } = this.parts;
    // Before anything else, so that without a browser no session is noted and no computer woken.
    requireBrowser();
    const viewers = new Set<WebSocket>();
    const session: LiveDesktop = { id, spaceId, computerId, screen: null, secret: "", viewers };
    // Noted before the first wait, so that `end` can reach it meanwhile and `release` counts it as
    // waiting for the screen.
    this.sessions.set(id, session);
    try {
      await computerLifecycle.wakeIfOff(computerId);
      session.screen = await this.screenOf(computerId);
    } catch (error) {
      this.sessions.delete(id);
      throw error;
    }
    // During the waits the session may have been ended or the computer turned off. It has to leave
    // the map before `release`, which would otherwise count it as a user of the screen and keep
    // that open.
    if (!this.sessions.has(id) || !hostedComputers.isOn(computerId)) {
      this.sessions.delete(id);
      this.release(session);
      throw new Refusal(404, sessionHasEnded);
    }
    // Written without an address, which `changeAddress` adds later.
    this.writeRow(session, session.screen);
    // Does nothing for a session that has ended in another way before.
    void session.screen.ended.then(() => this.forget(session, screenHasEnded));
    clock.after(preparationMs, () => {
      // A session that ended within this second must not get its row back.
      if (!this.sessions.has(id)) return;
      this.changeAddress(session);
    });
    return this.recordOf(session, session.screen);
  }

  isSeenOn(computerId: string): boolean {
    const sessions = [...this.sessions.values()];
    return sessions.some((one) => one.computerId === computerId && one.viewers.size > 0);
  }

  has(id: string): boolean {
    return this.sessions.has(id);
  }

  read(spaceId: string, id: string): object {
    const session = this.sessions.get(id);
    // One of another space is answered like one that has ended.
    if (session?.spaceId !== spaceId) throw new Refusal(404, sessionHasEnded);
    if (!session.screen || !session.secret) throw new Refusal(409, liveSessionNotReady);
    return this.recordOf(session, session.screen);
  }

  end(spaceId: string, id: string): void {
    const session = this.sessions.get(id);
    if (session?.spaceId === spaceId) this.forget(session, sessionHasEnded);
  }

  /** A viewer comes back by the same address after its line broke, and has to hear that the session is over. */
  show(secret: string, socket: WebSocket): void {
    // A session that is not ready has no secret yet, and an address without one must not find it.
    const session = [...this.sessions.values()].find((known) => secret && known.secret === secret);
    if (!session?.screen) {
      dismiss(socket, sessionHasEnded);
      return;
    }
    const { screen, viewers } = session;
    viewers.add(socket);
    socket.once("close", () => viewers.delete(socket));
    screen.show(socket);
  }

  /** Who has left the space knows the old one. All others find the new one in the row. */
  private changeAddress(session: LiveDesktop) {
    const { clock, rows } = this.parts;
    // Changed before the sockets close, so that whoever comes back by the old address finds no
    // session there. The 32 bytes become 43 characters that a URL can carry as they are.
    session.secret = randomBytes(32).toString("base64url");
    const url = this.addressOf(session);
    rows.write("live_sessions", session.id, { url, updated_at: clock.now() });
    for (const socket of session.viewers) socket.close();
  }

  private async screenOf(computerId: string): Promise<Screen> {
    // Nothing waits between this look and the `set` below, so two callers cannot both start a
    // screen.
    const running = this.screens.get(computerId);
    if (running) return running;
    const starting = this.startScreen(computerId);
    this.screens.set(computerId, starting);
    const leave = () => {
      // By the time a screen has ended, a newer one may stand in its place, and that entry has to
      // stay.
      if (this.screens.get(computerId) === starting) this.screens.delete(computerId);
    };
    // Also after a failed start, so that the next session tries again instead of getting the same
    // error.
    starting.then(({ ended }) => ended).then(leave, leave);
    return starting;
  }

  private async startScreen(computerId: string): Promise<Screen> {
    const { clock, settings } = this.parts;
    const folder = mkdtempSync(join(guardedFolder(), "screen-"));
    const clear = () => rm(folder, { recursive: true, force: true, maxRetries: 20 });
    // A choice made for the computer goes first; otherwise the presence of a VNC server decides.
    const protocol = this.chosen.get(computerId) ?? (hasVncServer() ? "vnc" : "native");
    const kind = protocol === "vnc" ? VncScreen : NativeScreen;
    const address = `${settings.samplesUrl}/desktop.html`;
    try {
      const screen = await kind.start({ address, folder, now: () => clock.now() });
      // The browser uses the folder until it ends, so it is removed only then.
      void screen.ended.then(clear);
      return screen;
    } catch (error) {
      void clear();
      throw new Refusal(503, (error as Error).message);
    }
  }

  private forget(session: LiveDesktop, reason: string) {
    const { id, screen, viewers } = session;
    // Several events can lead here for one session, and closing the screen below brings another.
    // Only the first finds it in the map; the others stop here.
    if (!this.sessions.delete(id)) return;
    for (const socket of viewers) {
      // In the other protocol there is no word for it.
      if (screen?.protocol === "native") dismiss(socket, reason);
      else socket.close();
    }
    const { rows } = this.parts;
    if (rows.read("live_sessions", id)) rows.write("live_sessions", id, null);
    this.release(session);
  }

  /**
   * Closes the screen unless another session needs it. One that is still starting counts as well:
   * if A ends while B waits for the same screen, the screen stays for B. The session itself must
   * already be out of the map.
   */
  private release({ computerId, screen }: LiveDesktop) {
    const isInUse = [...this.sessions.values()].some(
      (other) => other.computerId === computerId && (!other.screen || other.screen === screen),
    );
    if (!screen || isInUse) return;
    // At once, without waiting for the end, so that a session created right afterwards starts a
    // new screen and does not get the closing one.
    this.screens.delete(computerId);
    screen.close();
  }

  private addressOf({ secret }: LiveDesktop): string {
    return `${this.parts.settings.url.replace("http", "ws")}${screenPath}${secret}`;
  }

  /**
   * Undefined fields are missing from the JSON, so before there is a secret the answer simply has
   * no `url`.
   */
  private recordOf(session: LiveDesktop, screen: Screen) {
    const { id, computerId, secret } = session;
    const { computers } = this.parts;
    return {
      sessionId: id,
      display: screen.display,
      name: "Desktop",
      username: computers.read(computerId)?.os_username ?? undefined,
      url: secret ? this.addressOf(session) : undefined,
      protocol: screen.protocol,
      canClose: true,
    };
  }

  private writeRow(session: LiveDesktop, screen: Screen) {
    const { clock, rows } = this.parts;
    // Taken from the record, so that the row and the answer to `create` agree.
    const { display, name, protocol, username } = this.recordOf(session, screen);
    const now = clock.now();
    rows.write("live_sessions", session.id, {
      space_id: session.spaceId,
      computer_id: session.computerId,
      source_kind: "desktop",
      platform: "desktop",
      display,
      resolution: `${screenSize.width}x${screenSize.height}`,
      label: name,
      username: username ?? null,
      protocol,
      status: "active",
      can_view: 1,
      can_pointer: 1,
      can_keyboard: 1,
      can_scroll: 1,
      can_clipboard: 1,
      can_touch: 0,
      can_close: 1,
      started_at: now,
      created_at: now,
      updated_at: now,
    });
  }
}

/**
 * What was found is not used: the call is made for its error, whose text goes to the caller with a
 * 503.
 */
function requireBrowser() {
  try {
    findBrowser();
  } catch (error) {
    throw new Refusal(503, (error as Error).message);
  }
}

function dismiss(socket: WebSocket, message: string) {
  const news: LiveSessionNews = { type: "error", message };
  // Before closing, since nothing can be sent afterwards.
  socket.send(JSON.stringify(news));
  socket.close();
}
