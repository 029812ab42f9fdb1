import { once } from "node:events";
import { get, type IncomingMessage } from "node:http";
import { text } from "node:stream/consumers";
import { expect, test } from "vitest";
import { computerScript } from "../../../../tests/computer-script.ts";
import type { TestServiceOptions } from "../../testing.ts";
import { startWithApp } from "../testing.ts";

const long = 60_000;
const patiently = { timeout: 20_000, interval: 100 };

async function startReleasing(options?: TestServiceOptions) {
  const started = await startWithApp({ computerScript: await computerScript(), ...options });
  const { anna, app, ask, service } = started;
  const jobs = () =>
    service.select("SELECT * FROM deploy_jobs WHERE drive_item_id = ? ORDER BY rowid", [app.id]);
  const published = () =>
    service.select("SELECT apps.* FROM apps JOIN published_apps ON app_id = id WHERE item_id = ?", [
      app.id,
    ])[0];
  return {
    ...started,
    jobs,
    published,
    save: () =>
      ask(`POST /spaces/${anna.spaceId}/git/:app/commit`, { message: "Save", push: true }),
    /** The answer is the row of the release once that has ended. */
    async publish() {
      const { body } = await ask("POST /apps/:app/publish");
      const job = () => jobs().find(({ id }) => id === body.deployJobId);
      await expect.poll(() => job()?.finished_at, patiently).toBeGreaterThan(0);
      return job();
    },
    async visit(host: string, path = "/", headers = {}) {
      const url = service.url + path;
      const [answer] = (await once(
        get(url, { headers: { Host: host, ...headers } }),
        "response",
      )) as [IncomingMessage];
      return { status: answer.statusCode, text: await text(answer), headers: answer.headers };
    },
  };
}

test(
  "the last commit of an app becomes what its users get, until the next one is published",
  async () => {
    const { app, ask, edit, item, jobs, publish, published, save, visit } = await startReleasing();
    edit("components/board/main.ts", '"Board"', '"Ideas"');
    await save();
    edit("components/board/main.ts", '"Ideas"', '"Not yet"');
    expect(await publish()).toMatchObject({ status: "succeeded", stage: "releasing", error: null });
    const host = "local--collects-good-ideas.apps.localhost";
    expect(published()).toMatchObject({ slug: "collects-good-ideas", is_public: 0 });
    expect(item()).toMatchObject({ deployed_commit_hash: item()?.commit_hash });
    expect(await visit(host)).toMatchObject({ status: 401 });
    await ask("PATCH /apps/:app/visibility", { isPublic: true });
    expect(await visit(host)).toMatchObject({ status: 200 });
    expect((await visit(`tovane-${app.id}.apps.localhost`, "/main.js")).text).toContain("Ideas");

    edit("components/board/main.ts", '"Not yet"', '"Not yet');
    await save();
    const failed = await publish();
    expect(failed?.error).toMatch(/^components\/board\/main.ts:3: Unterminated string literal/);
    expect((await visit(host, "/main.js")).text).toContain("Ideas");
    expect(jobs()).toHaveLength(2);
  },
  long,
);
