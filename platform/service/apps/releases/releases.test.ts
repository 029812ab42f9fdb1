import { randomUUID } from "node:crypto";
import { existsSync, mkdirSync, mkdtempSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "vitest";
import { patiently, startReleasing } from "./testing.ts";

/** Several of these run at once. */
const long = 120_000;
const address = "local--collects-good-ideas.apps.localhost";

test.concurrent(
  "the last commit of an app becomes what its users get, until the next one is published",
  async (context) => {
    const { expect } = context;
    const { app, ask, edit, item, jobs, publish, published, save, visit } =
      await startReleasing(context);
    const installed = join(String(item()?.checkout_path), "node_modules/greeting");
    mkdirSync(installed, { recursive: true });
    writeFileSync(join(installed, "index.js"), 'export default "Hello";');
    edit("components/board/main.ts", '"Board"', '"Ideas"');
    edit(
      "components/board/main.ts",
      /^/,
      'import greeting from "greeting"; console.log(greeting);',
    );
    await save();
    edit("components/board/main.ts", '"Ideas"', '"Not yet"');
    expect(await publish()).toMatchObject({ status: "succeeded", stage: "releasing", error: null });
    expect(published()).toMatchObject({ slug: "collects-good-ideas", is_public: 0 });
    expect(item()).toMatchObject({ deployed_commit_hash: item()?.commit_hash });
    await ask("PATCH /apps/:app/visibility", { isPublic: true });
    const script = async () => (await visit(address, "/main.js")).text;
    expect(await script()).toMatch(/Hello.*Ideas/s);
    expect((await visit(`tovane-${app.id}.apps.localhost`)).text).toContain("/main.js");

    edit("components/board/main.ts", '"Not yet"', '"Not yet');
    await save();
    const [first, second] = await Promise.all([publish(), publish()]);
    expect(first?.id).toBe(second?.id);
    expect(first?.error).toMatch(/^components\/board\/main.ts:3: Unterminated string literal\n/);
    edit("components/board/main.ts", '"Not yet', '"Not yet"');
    edit("components/sync/main.ts", /^/, 'throw new Error("No luck today.");');
    await save();
    expect((await publish())?.error).toMatch(/^Error: No luck today.\n/);
    expect(await script()).toContain("Ideas");
    expect(jobs()).toHaveLength(3);
  },
  long,
);

test.concurrent(
  "a release that ends with the service begins anew, and what is live comes back",
  async (context) => {
    const { expect } = context;
    const folder = mkdtempSync(join(tmpdir(), "releases-"));
    context.onTestFinished(() => rm(folder, { recursive: true, maxRetries: 10 }));
    const { app, ask, ended, jobs, publish, readLog, restart, select, service, visit } =
      await startReleasing(context, {
        file: join(folder, "service.db"),
      });
    await publish();
    await ask("PATCH /apps/:app/visibility", { isPublic: true });
    const { deployJobId } = (await ask("POST /apps/:app/deploy", {})).body;
    await expect.poll(() => jobs()[1]?.stage, { ...patiently, interval: 10 }).toBe("deploying");
    const unlucky = { drive_item_id: randomUUID(), status: "running", attempt_count: 3 };
    service.writeRow("deploy_jobs", randomUUID(), unlucky);
    const domains = { [app.id]: "shop.localhost", [randomUUID()]: "shop.example.com" };
    for (const [drive_item_id, hostname] of Object.entries(domains)) {
      const waiting = { status: "pending_dns", dns_records: '[{"type":"A"}]' };
      service.writeRow("app_domains", randomUUID(), { drive_item_id, hostname, ...waiting });
    }
    await restart();
    expect(await visit(address)).toMatchObject({ status: 200 });
    expect(await visit("shop.localhost")).toMatchObject({ status: 200 });
    expect(select("SELECT dns_records, status FROM app_domains ORDER BY hostname")).toEqual([
      { dns_records: "[]", status: "error" },
      { dns_records: "[]", status: "active" },
    ]);
    const sql = "SELECT status, error FROM deploy_jobs WHERE drive_item_id = ?";
    expect(select(sql, [unlucky.drive_item_id])).toEqual([
      { status: "failed", error: "The service has ended three times meanwhile." },
    ]);
    expect(await ended(deployJobId)).toMatchObject({ status: "succeeded", attempt_count: 2 });
    const [sync] = select(
      "SELECT id FROM app_runtimes WHERE mode = 'production' AND component_name = 'Sync'",
    );
    expect(await readLog(sync?.id, "Synced 2 times", true)).toContain("Synced 1 times.");
  },
  long,
);

test.concurrent(
  "an app is for whom its members say, at the addresses that they choose, until it is deleted",
  async (context) => {
    const { expect } = context;
    const { anna, app, ask, edit, item, publish, save, select, url, visit } =
      await startReleasing(context);
    expect(await ask("PATCH /apps/:app/slug", { slug: "ideas" })).toMatchObject({ status: 409 });
    await publish();
    const path = "/-/sign-in";
    expect(await visit(address, "/main.js")).toMatchObject({ status: 401 });
    await visit(address, path, { form: "email=guest@example.com" });
    const { code } = await fetch(`${url()}/dev/inbox`, { headers: { Accept: "application/json" } })
      .then((answer) => answer.json())
      .then(([newest]) => newest);
    const asked = await visit(address, "/goods/7?a%20b");
    expect(asked.text).toContain('value="/goods/7?a%20b"');
    const form = `email=guest@example.com&code=${code}&page=%2F.%2F%2Fother.example%2F7`;
    const { cookie, location } = await visit(address, path, { form });
    expect(location).toBe("/other.example/7");
    expect(await visit(address, "/main.js", { cookie })).toMatchObject({ status: 200 });
    // The page of another app can set one of any name for the whole domain.
    const foreign = cookie.replace(/=.*/, "=x");
    expect(await visit(address, "/main.js", { cookie: `${foreign}; ${cookie}` })).toMatchObject({
      status: 200,
    });

    // A member's browser gets in once by the address alone.
    const entrance = (await ask("POST /apps/:app/entrance")).body.token;
    const enter = (token: string) => visit(address, `/goods/7?a%20b&tovane_entrance=${token}`);
    const entered = await enter(entrance);
    expect(entered).toMatchObject({ status: 303, location: "/goods/7?a%20b" });
    expect(await visit(address, "/main.js", entered)).toMatchObject({ status: 200 });
    expect(await enter("x")).toMatchObject({ status: 303, cookie: "" });

    // The client opens it for whoever uses that, by a token for this app alone.
    const identity = async (route: string) =>
      (await ask(`POST /apps/${route}/launch-identity`, { spaceId: anna.spaceId })).body.token;
    const token = await identity(":app");
    expect(await visit(address, "/main.js", { token })).toMatchObject({ status: 200 });
    await ask("POST /apps/recipe-box/install", { spaceId: anna.spaceId });
    const [other] = select("SELECT id FROM drive_items WHERE app_managed = 1");
    for (const strange of [await identity(String(other?.id)), `${token.slice(0, -8)}AAAAAAAA`]) {
      expect(await visit(address, "/main.js", { token: strange })).toMatchObject({ status: 401 });
    }

    const slugs = { docs: 400, "my shop": 400, "recipe-box": 409, "my-shop": 200 };
    for (const [slug, status] of Object.entries(slugs)) {
      expect(await ask("PATCH /apps/:app/slug", { slug }), slug).toMatchObject({ status });
    }
    expect(await visit(address)).toMatchObject({ status: 404 });
    await ask("PATCH /apps/:app/visibility", { isPublic: true });
    const { status, text } = await visit("local--my-shop.apps.localhost", "/goods/7");
    expect([status, text]).toEqual([200, expect.stringContaining("/main.js")]);

    const hosts = [
      "localhost",
      "127.0.0.1",
      "samples.localhost",
      "support.localhost",
      "site40.localhost",
      "webstore.localhost",
      "other.apps.localhost",
      `board-${app.id}.localhost`,
      `${"0f".repeat(16)}.localhost`,
      "no host",
      "shop.example.com",
    ];
    for (const hostname of hosts) {
      const answer = await ask("POST /apps/:app/domain", { hostname });
      expect(answer, hostname).toMatchObject({ status: 400 });
    }
    expect(await visit("shop.localhost")).toMatchObject({ status: 404 });
    await ask("POST /apps/:app/domain", { hostname: "Shop.localhost" });
    expect(await visit("shop.localhost")).toMatchObject({ status: 200 });

    const act = (action: string) => ask("POST /apps/:app/production-lifecycle", { action });
    const reachable = async () => (await ask("GET /apps/:app/check-deploy")).body.reachable;
    await act("pause");
    expect(await visit("shop.localhost")).toMatchObject({ status: 503 });
    await publish();
    expect(await visit("shop.localhost")).toMatchObject({ status: 503 });
    expect(await reachable()).toBe(false);
    await act("resume");
    expect(await reachable()).toBe(true);

    edit("tovane.config.ts", /components: \[.*\n {2}\]/s, "components: []");
    await expect.poll(() => item()?.app_config, patiently).toContain('"components":[]');
    // The commit still has its parts.
    expect(await publish()).toMatchObject({ error: null });
    expect(await reachable()).toBe(true);
    await save();
    expect(await publish()).toMatchObject({ error: null });
    expect(await visit("shop.localhost")).toMatchObject({ status: 404 });
    expect(select("SELECT * FROM app_runtimes WHERE mode = 'production'")).toEqual([]);

    const folder = String(item()?.checkout_path);
    await ask("POST /apps/:app/delete");
    expect(await visit("shop.localhost")).toMatchObject({ status: 404 });
    expect(existsSync(folder)).toBe(false);
    for (const table of ["app_runtimes", "app_domains", "deploy_jobs", "published_apps"]) {
      await expect.poll(() => select(`SELECT * FROM ${table}`)).toEqual([]);
    }
    expect(select("SELECT * FROM apps WHERE slug = 'my-shop'")).toEqual([]);
  },
  long,
);

test.concurrent(
  "an app with earlier releases tells of each, and why every third has failed",
  async (context) => {
    const { expect } = context;
    const { anna, makeApp, select, url } = await startReleasing(context);
    const { id } = await makeApp("[mock:app,7]");
    const jobs = select("SELECT * FROM deploy_jobs WHERE drive_item_id = ?", [id]);
    const failed = jobs.filter(({ status }) => status === "failed");
    expect([jobs.length, failed.length]).toEqual([7, 2]);
    const log = await fetch(`${url()}/apps/${id}/deploy-jobs/${failed[0]?.id}/logs`, {
      headers: { Authorization: `Bearer ${anna.token}` },
    });
    expect(await log.text()).toMatch(/Building Board.*main.ts:3: Unterminated.*event: done/s);
  },
  long,
);
