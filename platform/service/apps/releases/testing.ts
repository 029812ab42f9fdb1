import { once } from "node:events";
import { type IncomingMessage, request } from "node:http";
import { text } from "node:stream/consumers";
import type { TestContext } from "vitest";
import { computerScript } from "../../../../tests/helpers/programs.ts";
import type { TestServiceOptions } from "../../testing.ts";
import { startWithApp } from "../testing.ts";

export const patiently = { timeout: 20_000, interval: 100 };

export async function startReleasing(context: TestContext, options?: TestServiceOptions) {
  const started = await startWithApp(context, {
    computerScript: await computerScript(),
    ...options,
  });
  const { anna, app, ask, select, url } = started;
  const jobs = () =>
    select("SELECT * FROM deploy_jobs WHERE drive_item_id = ? ORDER BY rowid", [app.id]);
  const jobOf = (id: string) => jobs().find((job) => job.id === id);
  const ended = async (id: string) => {
    await context.expect.poll(() => jobOf(id)?.finished_at, patiently).toBeGreaterThan(0);
    return jobOf(id);
  };
  return {
    ...started,
    jobs,
    ended,
    published: () => select("SELECT * FROM apps WHERE space_id = ?", [anna.spaceId])[0],
    save: () =>
      ask(`POST /spaces/${anna.spaceId}/git/:app/commit`, { message: "Save", push: true }),
    /** The answer is the row of the release once that has ended. */
    publish: async () => ended((await ask("POST /apps/:app/publish")).body.deployJobId),
    async visit(host: string, path = "/", { cookie = "", form = "", token = "" } = {}) {
      const headers = {
        Host: host,
        Cookie: cookie,
        "X-Tovane-App-Token": token,
        "Content-Type": "application/x-www-form-urlencoded",
      };
      const asked = request(url() + path, { method: form ? "POST" : "GET", headers }).end(form);
      const [answer] = (await once(asked, "response")) as [IncomingMessage];
      const [given = ""] = answer.headers["set-cookie"] ?? [];
      const { location } = answer.headers;
      return { status: answer.statusCode, text: await text(answer), cookie: given, location };
    },
  };
}
