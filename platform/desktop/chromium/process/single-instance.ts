import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { chmodSync, linkSync, mkdirSync, rmSync } from "node:fs";
import { connect, createServer, type Socket } from "node:net";
import { join, relative } from "node:path";
import { setTimeout as wait } from "node:timers/promises";

interface Start {
  argv: string[];
  data: unknown;
}

/**
 * The lock of a user-data folder is a socket that its owner listens on. Whoever starts later hands
 * over its arguments there; a socket that nobody listens on is left over from a killed program.
 */
export class SingleInstance {
  private path = "";
  private isEnding = false;
  private noteNext = () => {};

  constructor(private readonly receive: (start: Start) => void) {}

  /** False when another program owns the folder; it has got the start by then. */
  async request(folder: string, start: Start): Promise<boolean> {
    if (this.path) return true;
    mkdirSync(folder, { recursive: true });
    closeToOthers(folder);
    const path = socketIn(folder);
    const own = `${path}.${randomBytes(3).toString("hex")}`;
    await this.listen(own);
    try {
      while (!this.path) {
        if (await handOver(path, start)) return false;
        await this.replaceDead(path, own);
        if (!this.path) await wait(10);
      }
    } finally {
      rmSync(own, { force: true });
    }
    process.once("exit", () => this.release());
    return true;
  }

  /**
   * Whoever starts from now on waits for the release: this program opens no window any more. Resolves once somebody has
   * started.
   */
  end(): Promise<void> {
    this.isEnding = true;
    return new Promise((resolve) => {
      this.noteNext = resolve;
    });
  }

  release() {
    if (this.path) rmSync(this.path, { force: true });
    this.path = "";
  }

  /** Of those that find no owner only one at a time may put itself in the place. */
  private async replaceDead(path: string, own: string) {
    const right = `${path}.next`;
    if (!link(own, right)) {
      // Killed with the right in its hands, a program would keep it from all others.
      if (await isAlive(right)) await wait(10);
      else rmSync(right, { force: true });
      return;
    }
    try {
      if (await isAlive(path)) return;
      rmSync(path, { force: true });
      linkSync(own, path);
      this.path = path;
    } finally {
      rmSync(right, { force: true });
    }
  }

  private async listen(path: string) {
    rmSync(path, { force: true });
    const server = createServer({ allowHalfOpen: true }, async (socket) => {
      socket.on("error", () => {});
      const text = await readAll(socket);
      // A socket that only asks whether somebody listens says nothing.
      if (text && this.isEnding) this.noteNext();
      else if (text) this.receive(JSON.parse(text));
      socket.end(this.isEnding ? "" : "taken");
    });
    await once(server.listen(path), "listening");
    server.unref();
  }
}

/** Homes may be open to all, and pages and extensions store here what is the user's. */
function closeToOthers(folder: string) {
  try {
    chmodSync(folder, 0o700);
  } catch {
    // Some disks know no modes.
  }
}

/** For a launcher, which wants no lock of its own: false when no program owns the folder. */
export function handOverToOwner(folder: string, start: Start): Promise<boolean> {
  return handOver(socketIn(folder), start);
}

/** The system limits the length of such a path, and the shorter form may fit where the other does not. */
function socketIn(folder: string): string {
  const absolute = join(folder, "program.sock");
  const fromHere = relative("", absolute);
  return fromHere.length < absolute.length ? fromHere : absolute;
}

async function handOver(path: string, start: Start): Promise<boolean> {
  const socket = connect({ path, allowHalfOpen: true });
  try {
    await once(socket, "connect");
    socket.end(JSON.stringify(start));
    return (await readAll(socket)) === "taken";
  } catch {
    return false;
  }
}

/** Whether somebody listens there. */
export async function isAlive(path: string): Promise<boolean> {
  const socket = connect(path);
  const isAnswered = await once(socket, "connect").then(
    () => true,
    () => false,
  );
  socket.destroy();
  return isAnswered;
}

/** False when there is something at the path. */
function link(from: string, path: string): boolean {
  try {
    linkSync(from, path);
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "EEXIST") return false;
    throw error;
  }
}

async function readAll(socket: Socket): Promise<string> {
  const parts: Buffer[] = [];
  socket.on("data", (part: Buffer) => parts.push(part));
  await once(socket, "end");
  return Buffer.concat(parts).toString();
}
