import { Hono } from "hono";
import { z } from "zod";
import { PlayedAnswers } from "#shared/device/played-answers.ts";
import { setAnswerMethod } from "#shared/types/computer-line.ts";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal, readBody } from "../refusal.ts";

const reported = z
  .object({ computerId: z.string(), screen: z.enum(["native", "vnc"]).optional() })
  .catchall(z.union([z.string(), z.number(), z.null()]));

const playedAnswer = z.object({
  computerId: z.string(),
  method: z.string(),
  result: z.unknown().optional(),
  error: z.string().optional(),
  delayMs: z.number().min(0).optional(),
  times: z.int().min(0).optional(),
});

const reportedApp = z
  .object({ appId: z.string(), component: z.string() })
  .catchall(z.union([z.string(), z.number(), z.null()]));

/** Has computers tell what they would not tell by themselves. */
export function computerReportRoutes(parts: ServiceParts): Hono<ServiceEnv> {
  const { clock, computers, connectedComputers, database, liveDesktops, playedAnswers, rows } =
    parts;
  const requireComputer = (id: string) => {
    if (!computers.read(id)) throw new Refusal(404, "There is no such computer.");
  };

  return new Hono<ServiceEnv>()
    .post("/computer", async (c) => {
      const { computerId, screen, ...columns } = await readBody(c, reported);
      requireComputer(computerId);
      if (screen) liveDesktops.choose(computerId, screen);
      computers.write(computerId, columns);
      return c.json({ ok: true });
    })
    .post("/app-runtime", async (c) => {
      const { appId, component, ...columns } = await readBody(c, reportedApp);
      const sql = `SELECT id FROM app_runtimes
        WHERE drive_item_id = ? AND component_name = ? AND mode = 'preview'`;
      const [row] = database.all(sql, [appId, component]);
      if (!row) throw new Refusal(404, "This part of the app was never tried.");
      const now = clock.now();
      const report = { observed_at: now, updated_at: now, ...columns };
      rows.write("app_runtimes", String(row.id), report);
      return c.json({ ok: true });
    })
    .post("/device-method", async (c) => {
      const { computerId, ...answer } = await readBody(c, playedAnswer);
      requireComputer(computerId);
      // A program also answers the pages of its own device.
      const line = connectedComputers.find(computerId);
      if (line) {
        await line.call(setAnswerMethod, answer);
      } else {
        const answers = playedAnswers.get(computerId) ?? new PlayedAnswers();
        playedAnswers.set(computerId, answers);
        answers.set(answer);
      }
      return c.json({ ok: true });
    });
}
