import { type Handler, Hono } from "hono";
import type { Clock } from "./contract.ts";
import type { Database } from "./database.ts";

/** What the routes work with. */
export interface ServiceParts {
  clock: Clock;
  database: Database;
  /** Answers what no route does; without it the service is an API alone. */
  pages?: Handler;
}

export function createApp({ clock, pages }: ServiceParts): Hono {
  const app = new Hono();
  app.notFound((c) => c.json({ error: `There is no ${c.req.method} ${c.req.path}.` }, 404));
  app.onError((error, c) => {
    const time = new Date(clock.now()).toISOString();
    console.error(`${time} ${c.req.method} ${c.req.path} failed: ${error.stack}`);
    return c.json({ error: "The service failed; its log says why." }, 500);
  });
  if (pages) app.get("*", pages);
  return app;
}
