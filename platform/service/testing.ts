import { once } from "node:events";
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import type { Socket } from "node:net";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import type { SqlRow } from "#shared/sync/engine.ts";
import { createService } from "./app.ts";
import { createTestClock, type TestTimers } from "./clock.ts";
import type { TestService } from "./contract.ts";
import { Database } from "./database.ts";
import { servePages } from "./pages.ts";
import { Refusal } from "./refusal.ts";
import { removeFolder } from "./remove-folder.ts";
import { serve } from "./server.ts";
import { type Environment, readSettings } from "./settings.ts";

export interface TestServiceOptions {
  /** The folder of built pages, if it shall serve any. */
  pages?: string;
  /** Keeps the data in this file, and beside it, so that another service can go on with it after this one. */
  file?: string;
  port?: number;
  /** Settings, by the names of their environment variables. */
  env?: Environment;
  /** With "manual" the agent does nothing until the test advances the clock. */
  timers?: TestTimers;
  /** Which build of the program it says that it is. */
  build?: number;
  /** The built program of a computer, for "Office". */
  computerScript?: string;
  /** The built program that reads databases of an earlier time. With it clients get into all. */
  postgresScript?: string;
  print?(line: string): void;
}

/** Outlasts the end of its process, but not of the machine: a test need not wait for the disk. */
class TestDatabase extends Database {
  constructor(file: string) {
    if (!existsSync(file)) writeFileSync(file, emptyDatabase());
    super(file);
    this.exec("PRAGMA synchronous = OFF");
  }

  override transaction<Result>(work: () => Result): Result {
    // What a page has sent at the very end is carried out although it has gone. That is no fault.
    if (!this.isOpen) throw new Refusal(503, "The service has ended.");
    return super.transaction(work);
  }

  override derivedTransaction<Result>(work: () => Result): Result {
    return this.transaction(work);
  }
}

let emptyFile: Buffer | undefined;

/** Making the tables takes longer than most tests. So each process does it once. */
function emptyDatabase(): Buffer {
  if (emptyFile) return emptyFile;
  const folder = mkdtempSync(join(tmpdir(), "empty-"));
  const file = join(folder, "service.db");
  const database = new Database(file);
  // Each database makes its identity and its key by itself.
  for (const own of ["database_identity", "token_key"]) {
    database.exec(`DROP TABLE ${own}`);
    database.run("DELETE FROM schema_steps WHERE name = ?", [own]);
  }
  database.close();
  emptyFile = readFileSync(file);
  rmSync(folder, { recursive: true });
  return emptyFile;
}

/** Starts a service in this process. */
export async function startTestService(options: TestServiceOptions = {}): Promise<TestService> {
  const { build, computerScript, postgresScript, print = () => {} } = options;
  const clock = createTestClock(options.timers ?? "real");
  const ownFolder = options.file ? null : mkdtempSync(join(tmpdir(), "service-"));
  const file = options.file ?? join(String(ownFolder), "service.db");
  const dataFolder = dirname(file);
  const database = new TestDatabase(file);
  const pages = options.pages ? servePages(options.pages) : undefined;
  const { url, server, service } = await serve(options.port ?? 0, (port) => {
    // Tests also play people outside.
    const usual = { SERVICE_DATABASE_PORT: "0", SERVICE_PEOPLE: "anyone" };
    const settings = readSettings({ ...usual, ...options.env }, port);
    return createService({
      clock,
      database,
      settings,
      dataFolder,
      build,
      computerScript,
      postgresScript,
      print,
      pages,
    });
  });

  // Upgraded sockets leave the server's own list of connections.
  const sockets = new Set<Socket>();
  server.on("connection", (socket) => {
    sockets.add(socket);
    socket.once("close", () => sockets.delete(socket));
  });
  const close = async () => {
    service.close();
    server.close();
    for (const socket of sockets) socket.destroy();
    await once(server, "close");
    database.close();
    if (ownFolder) await removeFolder(ownFolder);
  };
  const writeRow: TestService["writeRow"] = (table, id, values) =>
    service.rows.write(table, id, values);
  const select: TestService["select"] = (sql, values) => database.all(sql, values) as SqlRow[];
  return { url, clock, writeRow, select, close };
}
