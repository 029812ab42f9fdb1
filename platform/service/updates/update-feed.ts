import { join } from "node:path";
import { Hono } from "hono";
import type { ServiceEnv } from "../env.ts";
import { openDiskFile } from "../files/open-file.ts";
import { serveFile } from "../files/serve-file.ts";
import type { ServiceParts } from "../parts.ts";

/** The releases of the desktop program, as `npm run desktop:release` leaves them. Anybody may have them. */
export function updateFeed({ dataFolder }: ServiceParts): Hono<ServiceEnv> {
  return new Hono<ServiceEnv>().get("/:file", async (c) => {
    const name = c.req.param("file");
    // An encoded slash would lead out of the folder.
    if (!/^\w[\w.+-]*$/.test(name)) return c.notFound();
    return serveFile(c, await openDiskFile(join(dataFolder, "updates", name)), {});
  });
}
