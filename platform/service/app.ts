import type { IncomingMessage } from "node:http";
import type { Duplex } from "node:stream";
import { type Handler, Hono } from "hono";
import { requireIdentity } from "./auth/require-identity.ts";
import { Tokens } from "./auth/tokens.ts";
import type { Clock } from "./contract.ts";
import type { Database } from "./database.ts";
import { devRoutes } from "./dev/dev-routes.ts";
import { Faults, withFaults } from "./dev/faults.ts";
import type { ServiceEnv } from "./env.ts";
import { Callers } from "./sync/callers.ts";
import { SyncConnections } from "./sync/connections.ts";
import { SyncStreams } from "./sync/streams.ts";
import { SyncedRows } from "./sync/synced-rows.ts";
import { uploadRoute } from "./sync/upload-route.ts";
import { Uploads } from "./sync/uploads.ts";

/** What the service works with. */
export interface ServiceParts {
  clock: Clock;
  database: Database;
  /** Answers what no route does; without it the service is an API alone. */
  pages?: Handler;
}

/** All that a service answers, whatever server it runs behind. */
export interface Service {
  app: Hono<ServiceEnv>;
  /** Through it other parts of the service write rows that clients hold too. */
  rows: SyncedRows;
  /** Takes over a connection that asks to become a web socket. */
  upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void;
  /** Ends what goes on by itself; the database may be closed then. */
  close(): void;
}

export function createService({ clock, database, pages }: ServiceParts): Service {
  const rows = new SyncedRows(database);
  const callers = new Callers(database, rows);
  const streams = new SyncStreams(database, rows, callers, clock);
  const uploads = new Uploads(database, rows, callers, clock);
  const tokens = new Tokens(database, clock);
  const faults = new Faults();
  const connections = new SyncConnections({ clock, database, faults, rows, streams, tokens });

  const app = new Hono<ServiceEnv>();
  app.notFound((c) => c.json({ error: `There is no ${c.req.method} ${c.req.path}.` }, 404));
  app.onError((error, c) => {
    const time = new Date(clock.now()).toISOString();
    console.error(`${time} ${c.req.method} ${c.req.path} failed: ${error.stack}`);
    return c.json({ error: "The service failed; its log says why." }, 500);
  });
  app.use(withFaults(faults));
  app.route("/dev", devRoutes({ clock, database, faults, rows, tokens }));
  app.post("/sync", requireIdentity(tokens), uploadRoute(uploads));
  if (pages) app.get("*", pages);

  return {
    app,
    rows,
    upgrade: (request, socket, head) => connections.upgrade(request, socket, head),
    close: () => connections.close(),
  };
}
