import { once } from "node:events";
import type { Socket } from "node:net";
import { createApp } from "./app.ts";
import type { TestClock, TestService } from "./contract.ts";
import { Database } from "./database.ts";
import { servePages } from "./pages.ts";
import { serve } from "./server.ts";

/** Starts a service in this process; `pages` is the folder of built pages, if it shall serve any. */
export async function startTestService(options: { pages?: string } = {}): Promise<TestService> {
  const clock: TestClock = { time: Date.UTC(2026, 0, 1), now: () => clock.time };
  const database = new Database(":memory:");
  const pages = options.pages ? servePages(options.pages) : undefined;
  const { url, server } = await serve(0, () => createApp({ clock, database, pages }));

  // Upgraded sockets leave the server's own list of connections.
  const sockets = new Set<Socket>();
  server.on("connection", (socket) => {
    sockets.add(socket);
    socket.once("close", () => sockets.delete(socket));
  });
  const close = async () => {
    server.close();
    for (const socket of sockets) socket.destroy();
    await once(server, "close");
    database.close();
  };
  return { url, clock, close };
}
