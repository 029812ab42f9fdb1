import { randomInt } from "node:crypto";
import type { Socket } from "node:net";
import { fileURLToPath } from "node:url";
import { isMainThread } from "node:worker_threads";
import { printPlainErrors } from "../plain-errors.ts";
import { DatabaseFiles } from "./database-files.ts";
import { letterOf, PacketReader, packet, warning } from "./packets.ts";
import { PostgresClient } from "./postgres-client.ts";
import type { PostgresNews, PostgresOrder } from "./postgres-orders.ts";
import { runPostgres } from "./postgres-thread.ts";
import { SharedPostgres } from "./shared-postgres.ts";

/** The program of one database: its Postgres in a thread, and here the clients, which the service hands over. */
class PostgresProgram {
  private readonly clients = new Map<string, PostgresClient>();
  private readonly files: DatabaseFiles;
  private readonly postgres: SharedPostgres;
  /** What waits until the service has heard of it. */
  private readonly untold: (() => void)[] = [];
  private lastMark = 0;
  private isSaving = false;

  constructor(folder: string) {
    this.files = new DatabaseFiles(folder);
    const end = (hasClosed: boolean) => void this.end(hasClosed);
    this.postgres = new SharedPostgres(fileURLToPath(import.meta.url), folder, end);
    void this.postgres.greeting.then(() => this.tell("ready"));
  }

  async obey(order: PostgresOrder, socket?: Socket) {
    if (order.kind === "serve") await this.serve(order.settings, socket);
    if (order.kind === "heard") this.untold.shift()?.();
    if (order.kind === "cancel") this.clients.get(order.key)?.cancel();
    if (order.kind === "save") await this.save();
    if (order.kind === "cut") await this.dismissAll("this access has ended");
    if (order.kind === "end") this.postgres.close();
  }

  private async serve(settings: Record<string, string>, socket: Socket | undefined) {
    if (!socket) {
      // It has left on its way. The service still keeps it for the next "taken".
      await this.untilHeard("taken");
      return this.tell("left");
    }
    const key = Buffer.alloc(8);
    key.writeUInt32BE(++this.lastMark);
    key.writeUInt32BE(randomInt(2 ** 32), 4);
    const options = { mark: `${this.lastMark}:`, settings };
    const client = new PostgresClient(socket, this.postgres, options, (reason) =>
      this.free(client, reason),
    );
    this.clients.set(key.toString("hex"), client);
    // The service would read some of what the client says once it is greeted.
    await this.untilHeard("taken");
    socket.write(withKey(await this.postgres.greeting, key));
    const { notice } = this.files;
    if (notice) socket.write(warning(notice));
    await client.left;
    this.clients.delete(key.toString("hex"));
    this.tell("left");
  }

  /** Ends the statement of a client. All others go on, but for what they had nowhere else. */
  private free(stuck: PostgresClient, reason: string) {
    void stuck.dismiss("57014", `${reason}, and what was not committed is undone`);
    for (const client of this.clients.values()) {
      if (client === stuck || !client.hasTemporaryTables) continue;
      void client.dismiss("57P01", "the temporary tables have ended with the database");
    }
    this.postgres.restart();
  }

  /** For those to whom somebody is always connected. The last time may still wait for the end of a transaction. */
  private async save() {
    if (this.isSaving) return;
    this.isSaving = true;
    await this.postgres.writeFiles(() => this.files.save()).catch(console.error);
    this.isSaving = false;
  }

  private async end(hasClosed = false) {
    // Whoever is told of the end may come again at once.
    await this.untilHeard("ending");
    await this.dismissAll("the database ends, and starts anew for the next client");
    // The next client waits until this process has gone.
    if (hasClosed) await this.files.save();
    process.exit();
  }

  private async dismissAll(reason: string) {
    await Promise.all([...this.clients.values()].map((client) => client.dismiss("57P01", reason)));
  }

  private untilHeard(news: PostgresNews): Promise<void> {
    return new Promise((resolve) => {
      this.untold.push(resolve);
      this.tell(news);
    });
  }

  private tell(news: PostgresNews) {
    process.send?.(news);
  }
}

/** By its key a client can later cancel what it has asked for, on another connection. */
function withKey(greeting: Buffer, key: Buffer): Buffer {
  const messages = [...new PacketReader().read(greeting)];
  return Buffer.concat(messages.map((each) => (letterOf(each) === "K" ? packet("K", key) : each)));
}

if (isMainThread) {
  printPlainErrors();
  const program = new PostgresProgram(process.argv[2] ?? "");
  process.on(
    "message",
    (order: PostgresOrder, socket?: Socket) => void program.obey(order, socket),
  );
  process.on("disconnect", () => process.exit());
} else {
  await runPostgres();
}
