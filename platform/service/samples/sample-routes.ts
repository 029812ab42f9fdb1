import { Hono } from "hono";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { clipWebm, photoJpeg, picturePng } from "./media.ts";
import { samplePages } from "./pages.ts";

const maxDelayMs = 600_000;

/** What played replies point to. It is the same for everybody, and needs no token. */
export function sampleRoutes({ clock }: ServiceParts): Hono<ServiceEnv> {
  const routes = new Hono<ServiceEnv>()
    .get("/photo.jpg", (c) => c.body(photoJpeg(), 200, { "Content-Type": "image/jpeg" }))
    .get("/clip.webm", (c) => c.body(clipWebm(), 200, { "Content-Type": "video/webm" }))
    .get("/slow.png", async (c) => {
      const ms = Math.min(Number(c.req.query("ms")) || 0, maxDelayMs);
      if (ms > 0) await new Promise<void>((go) => clock.after(ms, go));
      return c.body(picturePng(), 200, { "Content-Type": "image/png" });
    });
  for (const [name, html] of Object.entries(samplePages)) {
    routes.get(`/${name}`, (c) => c.html(html));
  }
  return routes;
}
