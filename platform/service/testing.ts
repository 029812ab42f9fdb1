import { once } from "node:events";
import { mkdtempSync } from "node:fs";
import type { Socket } from "node:net";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import type { SqlRow } from "#shared/sync/engine.ts";
import { createService } from "./app.ts";
import { createTestClock, type TestTimers } from "./clock.ts";
import type { TestService } from "./contract.ts";
import { Database } from "./database.ts";
import { servePages } from "./pages.ts";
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
  /** The built program of a computer, for "Office". */
  computerScript?: string;
  /** The built program that runs a database. */
  postgresScript?: string;
  print?(line: string): void;
}

/** Starts a service in this process. */
export async function startTestService(options: TestServiceOptions = {}): Promise<TestService> {
  const { computerScript, postgresScript, print = () => {} } = options;
  const clock = createTestClock(options.timers ?? "real");
  const ownFolder = options.file ? null : mkdtempSync(join(tmpdir(), "service-"));
  const dataFolder = ownFolder ?? dirname(options.file ?? "");
  const database = new Database(options.file ?? ":memory:");
  const pages = options.pages ? servePages(options.pages) : undefined;
  const { url, server, service } = await serve(options.port ?? 0, (port) => {
    const settings = readSettings({ SERVICE_DATABASE_PORT: "0", ...options.env }, port);
    return createService({
      clock,
      database,
      settings,
      dataFolder,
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
