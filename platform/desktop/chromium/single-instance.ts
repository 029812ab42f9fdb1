import { once } from "node:events";
import { linkSync, mkdirSync, renameSync, rmSync } from "node:fs";
import { connect, createServer, type Socket } from "node:net";
import { join, relative } from "node:path";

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

  constructor(private readonly receive: (start: Start) => void) {}

  /** False when another program owns the folder; it has got the start by then. */
  async request(folder: string, start: Start): Promise<boolean> {
    if (this.path) return true;
    mkdirSync(folder, { recursive: true });
    // The system limits the length of such a path, and the shorter form may fit where the other does not.
    const absolute = join(folder, "program.sock");
    const fromHere = relative("", absolute);
    const path = fromHere.length < absolute.length ? fromHere : absolute;
    const own = `${path}.${process.pid}`;
    await this.listen(own);
    try {
      for (;;) {
        if (await handOver(path, start)) return false;
        if (link(own, path)) break;
        await removeDead(path, `${own}.old`);
      }
    } finally {
      rmSync(own, { force: true });
    }
    this.path = path;
    process.once("exit", () => this.release());
    return true;
  }

  release() {
    if (this.path) rmSync(this.path, { force: true });
    this.path = "";
  }

  private async listen(path: string) {
    rmSync(path, { force: true });
    const server = createServer({ allowHalfOpen: true }, async (socket) => {
      socket.on("error", () => {});
      const text = await readAll(socket);
      // A socket that only asks whether somebody listens says nothing.
      if (text) this.receive(JSON.parse(text));
      socket.end("taken");
    });
    await once(server.listen(path), "listening");
    server.unref();
  }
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

/** Another start may have replaced the dead socket in the meantime: a living one goes back. */
async function removeDead(path: string, aside: string) {
  try {
    renameSync(path, aside);
  } catch {
    return;
  }
  const socket = connect(aside);
  const isAlive = await once(socket, "connect").then(
    () => true,
    () => false,
  );
  socket.destroy();
  if (isAlive) link(aside, path);
  rmSync(aside, { force: true });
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
