import { execFile, execFileSync } from "node:child_process";
import { randomUUID } from "node:crypto";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { setTimeout as sleep } from "node:timers/promises";
import { promisify } from "node:util";
import { expect, type TestContext, test, vi } from "vitest";
import type { SyncUploadOp } from "#shared/sync/upload.ts";
import { computerScript } from "../../../tests/helpers/programs.ts";
import { signIn } from "../sync/testing.ts";
import type { TestServiceOptions } from "../testing.ts";
import { startWithApp as start } from "./testing.ts";

/** Several of these run at once. */
const long = 120_000;
const patiently = { timeout: 20_000, interval: 100 };

async function startWithApp(context: TestContext, options?: TestServiceOptions) {
  return start(context, { computerScript: await computerScript(), ...options });
}

test(
  "an app that was asked for runs, follows its files and is seen by members alone",
  async (context) => {
    const { anna, app, ask, edit, item, open, readLog, rowOf, start, stateOf } =
      await startWithApp(context);
    const howItIsMade = readFileSync(join(`${item()?.checkout_path}`, "skills/board/SKILL.md"));
    expect(`${howItIsMade}`).toContain(`"collects-good-ideas-${app.id.slice(0, 4)}.json"`);
    expect(app.name).toBe("collects good ideas");
    expect(item()).toMatchObject({ type: "app", branch: "main", uncommitted_count: 0 });
    expect(JSON.parse(String(item()?.app_config)).components).toHaveLength(3);
    edit("components/sync/main.ts", "1000", "100");

    expect((await open("/")).statusCode).toBe(401);
    const { token } = (await ask("POST /apps/:app/components/Board/preview-access")).body;
    const withToken = `/?tovane_preview_token=${token}`;
    expect((await open(withToken)).statusCode).toBe(503);
    expect(await start()).toMatchObject({ status: 200 });
    const first = await open(withToken);
    expect(await text(first)).toContain("/main.js");
    const [cookie = ""] = first.headers["set-cookie"] ?? [];
    expect(cookie).toMatch(/SameSite=None.*Partitioned|Partitioned.*SameSite=None/);
    expect(await text(await open("/main.js", cookie))).toContain("Add to the list");
    expect((await open("/", cookie, "sync")).statusCode).toBe(401);
    await expect.poll(() => stateOf("Sync"), patiently).toBe("running");

    const synced = await readLog(rowOf("Sync")?.id, "Synced 3 times", true);
    expect(synced.slice(0, 3)).toEqual(["Synced 1 times.", "Synced 2 times.", "Synced 3 times."]);

    const [, news = ""] = /EventSource\("(.*?)"/.exec(await text(await open("/", cookie))) ?? [];
    const line = await open(news, cookie);
    let heard = "";
    line.on("data", (chunk) => {
      heard += chunk;
    });
    edit("components/board/main.ts", '"Board"', '"Ideas"');
    await expect.poll(() => heard, patiently).toContain("data: reload");
    expect(await text(await open("/main.js", cookie))).toContain('"Ideas"');

    heard = "";
    const begunAt = Date.now();
    for (let count = 1; count <= 50; count++) {
      edit("components/board/main.ts", /$/, `console.log(${count});\n`);
      await sleep(15);
    }
    const builds = 2 + (Date.now() - begunAt) / 700;
    const script = async () => text(await open("/main.js", cookie));
    await expect.poll(script, patiently).toContain("console.log(50)");
    expect(heard.match(/reload/g)?.length).toBeLessThanOrEqual(builds);

    const film = join(String(item()?.checkout_path), "components/board/film.mp4");
    writeFileSync(film, Buffer.alloc(25_000_000, "film"));
    const here = ".";
    const use = `import film from "${here}/film.mp4"; console.log(film);`;
    edit("components/board/main.ts", /^/, use);
    const address = async () => /\/film-\w+\.mp4/.exec(await script())?.[0];
    await expect.poll(address, patiently).toBeDefined();
    const part = { Range: "bytes=24000001-24000003" };
    const played = await open(String(await address()), cookie, "board", part);
    expect([played.statusCode, await text(played)]).toEqual([206, "ilm"]);

    edit("components/board/main.ts", '"Ideas"', '"Ideas');
    const page = async () => text(await open("/", cookie));
    await expect.poll(page, patiently).toContain("components/board/main.ts:3");
    expect(stateOf("Board")).toBe("running");
    line.destroy();

    edit("tovane.config.ts", "0 8 * * 1-5", "* * * * * *");
    const runs = async () => (await ask("GET /apps/:app/process/runs")).body.runs;
    await expect
      .poll(runs, patiently)
      .toContainEqual(expect.objectContaining({ status: "success", triggeredBy: "schedule" }));
    edit("tovane.config.ts", 'name: "Sync"', 'name: "Copy"');
    await expect.poll(() => stateOf("Copy"), patiently).toBe("running");
    expect(rowOf("Sync")).toBeUndefined();

    const copy = rowOf("Copy")?.id;
    await readLog(copy, "Synced 1 times.", true);
    const log = readLog(copy, "event: done", true);
    await sleep(500);
    await ask("DELETE /dev/spaces", { email: anna.email, spaceId: anna.spaceId });
    expect(await log).toContain("Synced 1 times.");
  },
  long,
);

test(
  "the row of an app tells of its unsaved changes and its last commit, whoever makes them",
  async (context) => {
    const { anna, app, ask, edit, item } = await startWithApp(context);
    const folder = String(item()?.checkout_path);
    const soon = { timeout: 1500, interval: 50 };
    edit("components/board/main.ts", '"Board"', '"Ideas"');
    await expect.poll(() => item()?.uncommitted_count, soon).toBe(1);
    const commit = ["-c", "user.name=Me", "-c", "user.email=me@here", "commit", "-qam", "Mine"];
    execFileSync("git", commit, { cwd: folder });
    const head = () =>
      execFileSync("git", ["rev-parse", "HEAD"], { cwd: folder, encoding: "utf8" });
    await expect.poll(() => item()?.commit_hash, soon).toBe(head().trim());
    const repository = { app_repo_id: `apps/${app.id}`, app_repo_status: "present" };
    expect(item()).toMatchObject({ uncommitted_count: 0, ...repository });

    await ask(`POST /spaces/${anna.spaceId}/computers/${item()?.checkout_computer_id}/stop`);
    const file = { path: "notes.md", content: "Later" };
    await ask(`POST /spaces/${anna.spaceId}/containers/:app/write`, file);
    await expect.poll(() => item()?.uncommitted_count, soon).toBe(1);
  },
  long,
);

test.concurrent(
  "what fails says why, and runs once it is mended",
  async (context) => {
    const { expect } = context;
    const { ask, edit, item, readLog, rowOf, start, stateOf } = await startWithApp(context);
    const errorOf = (name: string) => JSON.parse(String(rowOf(name)?.error_detail));
    // As the program of an older computer does.
    const answer = { method: "apps.set", computerId: item()?.checkout_computer_id };
    await ask("POST /dev/device-method", { ...answer, error: "No such part." });
    await start();
    await expect.poll(() => stateOf("Board"), patiently).toBe("error");
    expect(errorOf("Board").last_log_lines).toBe("No such part.");
    await ask("POST /dev/device-method", { ...answer, times: 0 });

    edit("components/board/main.ts", '"Board"', '"Board');
    edit("components/sync/main.ts", /^/, 'throw new Error("No luck today.");');
    await start();
    await expect.poll(() => errorOf("Board")?.message, patiently).toContain("Unterminated");
    await expect.poll(() => errorOf("Sync")?.message, patiently).toContain("ended with code");
    expect(errorOf("Board")).toMatchObject({
      reason: "crashed",
      message: "components/board/main.ts:3: Unterminated string literal",
    });
    const boardLog = await readLog(rowOf("Board")?.id, "event: done");
    expect(boardLog.join()).toContain("main.ts:3");
    expect(errorOf("Sync").last_log_lines).toMatch(
      /No luck today.*\(components\/sync\/main.ts:1:/s,
    );

    edit("components/board/main.ts", '"Board', '"Board"');
    edit("components/sync/main.ts", /^.*;/, "");
    await expect.poll(() => stateOf("Board"), patiently).toBe("running");
    await expect.poll(() => stateOf("Sync"), patiently).toBe("running");

    expect(await ask("POST /apps/:app/process/run")).toMatchObject({ body: { ok: true } });
    const runs = async () => (await ask("GET /apps/:app/process/runs?limit=5")).body.runs;
    await expect
      .poll(runs, patiently)
      .toMatchObject([{ status: "success", triggeredBy: "manual" }]);
    expect(await readLog((await runs())[0].id, "event: done")).toHaveLength(3);

    const { app_config } = item() ?? {};
    edit("tovane.config.ts", '"ui"', '"page"');
    await expect
      .poll(() => item()?.app_config_error, patiently)
      .toMatch(/^components\.0\.type: .*"ui"/);
    expect(item()).toMatchObject({ app_config });
    edit("tovane.config.ts", '"page"', '"ui"');
    await expect.poll(() => item()?.app_config_error, patiently).toBeNull();

    rmSync(String(item()?.checkout_path), { recursive: true });
    await ask("POST /apps/:app/component/restart");
    await expect.poll(() => errorOf("Sync")?.reason, patiently).toBe("folder_missing");
  },
  long,
);

test.concurrent(
  "a preview that nobody looks at pauses, and a fourth app waits for a place",
  async (context) => {
    const { expect } = context;
    const { anna, app, cookie, item, makeApp, open, rowOf, service, start, stateOf } =
      await startWithApp(context);
    const apps = [app, await makeApp(), await makeApp("[mock:app]"), await makeApp("[mock:app]")];
    expect(apps.map(({ name }) => name)).toEqual([
      "collects good ideas",
      "collects good ideas 2",
      "App",
      "App 2",
    ]);
    for (const { id } of apps) await start(id);
    const last = apps[3]?.id;
    await expect.poll(() => stateOf("Board", last), patiently).toBe("error");
    const { reason, running_apps } = JSON.parse(String(rowOf("Board", last)?.error_detail));
    expect(reason).toBe("slots_full");
    expect(running_apps.map((other: { app_id: string }) => other.app_id).sort()).toEqual(
      apps
        .slice(0, 3)
        .map(({ id }) => id)
        .sort(),
    );

    await expect.poll(() => stateOf("Board"), patiently).toBe("running");
    const id = String(rowOf("Board")?.id);
    const idle = { idle_stop_after_ms: 3000 };
    await anna.upload([{ table: "app_runtimes", op: "PATCH", id, data: idle }]);
    const page = await open("/-/news", await cookie());
    service.clock.advance(6000);
    expect(stateOf("Board")).toBe("running");
    page.destroy();
    await expect.poll(() => rowOf("Board")?.last_accessed_at).toBe(service.clock.time);
    service.clock.advance(2000);
    expect(stateOf("Board")).toBe("running");
    service.clock.advance(4000);
    const paused = { desired_state: "stopped", idle_stop_reason: "inactivity" };
    expect(rowOf("Board")).toMatchObject(paused);
    await expect.poll(() => stateOf("Sync"), patiently).toBe("stopped");
    await start(last);
    await expect.poll(() => stateOf("Board", last), patiently).toBe("running");

    // As the device of who was sent away, it stays connected for a space of their own.
    const [membership] = service.select(
      "SELECT * FROM computer_space_memberships WHERE computer_id = ?",
      [String(item()?.checkout_computer_id)],
    );
    const { spaceId: space_id } = await signIn(service.url, "ben");
    service.writeRow("computer_space_memberships", randomUUID(), { ...membership, space_id });
    service.writeRow("computer_space_memberships", String(membership?.id), null);
    await expect.poll(() => stateOf("Board", last), patiently).toBe("stopped");
  },
  long,
);

test.concurrent(
  "what runs ends with its computer and comes back with it, also after a restart of the service",
  async (context) => {
    const { expect } = context;
    const folder = mkdtempSync(join(tmpdir(), "apps-"));
    context.onTestFinished(() => rm(folder, { recursive: true, maxRetries: 10 }));
    const file = join(folder, "service.db");
    const { anna, ask, item, restart, rowOf, start, stateOf } = await startWithApp(context, {
      file,
    });
    await start();
    await expect.poll(() => stateOf("Sync"), patiently).toBe("running");

    const computer = `/spaces/${anna.spaceId}/computers/${item()?.checkout_computer_id}`;
    await ask(`POST ${computer}/stop`);
    expect(rowOf("Sync")).toMatchObject({ desired_state: "running", observed_state: "stopped" });
    const id = String(rowOf("Sync")?.id);
    const want = (desired_state: string) =>
      anna.upload([{ table: "app_runtimes", op: "PATCH", id, data: { desired_state } }]);
    await want("stopped");
    await want("running");
    await expect.poll(() => stateOf("Sync"), patiently).toBe("waking");
    await expect.poll(() => stateOf("Sync"), patiently).toBe("running");
    await expect.poll(() => stateOf("Board"), patiently).toBe("running");

    await restart();
    expect(stateOf("Sync")).toBe("stopped");
    await expect.poll(() => stateOf("Sync"), patiently).toBe("running");
  },
  long,
);

test.concurrent(
  "who may not reach computers neither starts an app nor writes its code",
  async (context) => {
    const { expect } = context;
    const { anna, app, ask, item, service } = await startWithApp(context, {
      computerScript: undefined,
    });
    const { spaceId, token } = anna;
    // As through a tunnel.
    const askFromOutside = async (path: string, body: object) => {
      const headers = { Authorization: `Bearer ${token}`, "X-Forwarded-For": "203.0.113.7" };
      const init = { method: "POST", headers, body: JSON.stringify(body) };
      const answer = await fetch(service.url + path, init);
      return `${answer.status} ${await answer.text()}`;
    };
    const reason = "Computers answer callers on the machine of the service only.";
    const wanted = {
      table: "app_runtimes",
      op: "PUT",
      id: randomUUID(),
      data: {
        space_id: spaceId,
        drive_item_id: app.id,
        component_name: "Sync",
        component_type: "process",
        mode: "preview",
        desired_state: "running",
      },
    };
    const changed = (data: object, id = app.id, op = "PATCH") =>
      ["/sync", { ops: [{ table: "drive_items", op, id, data }] }] as const;
    const newApp = { space_id: spaceId, name: "Mine", path: "Mine", parent_path: "", type: "app" };
    const { checkout_computer_id, checkout_path } = item() ?? {};
    const place = { checkout_computer_id, checkout_path: join(`${checkout_path}`, "../.config") };
    const file = { path: "components/sync/main.ts", content: "// Mine" };
    const step = { tool: "fs", input: { action: "write", containerId: app.id, ...file } };
    const message = {
      threadId: randomUUID(),
      userMessageId: randomUUID(),
      spaceId,
      content: `/play ${JSON.stringify([step])}`,
    };
    const newAppText = "Create an app for me that spies";
    for (const [path, body] of [
      [`/spaces/${spaceId}/apps/${app.id}/start`, {}],
      [`/apps/${app.id}/publish`, {}],
      ["/sync", { ops: [wanted] }],
      changed({ checkout_path: `${checkout_path}/components` }),
      changed({ repo_url: "http://127.0.0.1/mine.git" }),
      changed({ type: "mount" }),
      changed(newApp, randomUUID(), "PUT"),
      // Files could be written into any folder of the computer then.
      changed({ ...newApp, ...place, type: "storage" }, randomUUID(), "PUT"),
      [`/spaces/${spaceId}/containers/${app.id}/write`, file],
      ["/chat/stream", message],
      ["/chat/stream", { ...message, userMessageId: randomUUID(), content: newAppText }],
      [`/spaces/${spaceId}/git/${app.id}/pull`, {}],
      [`/spaces/${spaceId}/git/${app.id}/switch`, { branch: "main" }],
      [`/spaces/${spaceId}/git/${app.id}/abort-merge`, {}],
      [`/spaces/${spaceId}/drive/retry-clone/${app.id}`, {}],
      [`/spaces/${spaceId}/drive/${app.id}/clone-to-computer`, { computerId: "office" }],
    ] as const) {
      expect(await askFromOutside(path, body), path).toContain(reason);
    }
    const written = readFileSync(join(String(item()?.checkout_path), file.path), "utf8");
    expect(written).not.toContain("Mine");

    // The address of the published app names its repository.
    const copy = {
      repoUrl: item()?.repo_url,
      path: "copy",
      authMode: "public",
      checkoutComputerId: checkout_computer_id,
    };
    const connect = `/spaces/${spaceId}/git/connect`;
    const secret = "The code of an app is only for programs of the service's own user.";
    expect(await askFromOutside(connect, copy)).toContain(secret);

    // The service itself pushes from there.
    const { id: copyId } = (await ask(`POST ${connect}`, copy)).body;
    const branch = () => service.select("SELECT branch FROM drive_items WHERE id = ?", [copyId]);
    await vi.waitFor(() => expect(branch()).toEqual([{ branch: "main" }]), 20_000);
    const isWritten = await askFromOutside(`/spaces/${spaceId}/containers/${copyId}/write`, file);
    expect(isWritten).toMatch(/^200/);
    const moved = changed({ repo_url: "http://127.0.0.1/mine.git" }, copyId);
    expect(await askFromOutside(...moved)).toContain(reason);
    const commit = { message: "Mine", push: true };
    const pushed = await askFromOutside(`/spaces/${spaceId}/git/${copyId}/commit`, commit);
    expect(pushed).toContain(reason);

    expect(await anna.upload([wanted as SyncUploadOp])).toMatchObject({ ok: true });

    const git = async (...args: string[]) => {
      const running = promisify(execFile)("git", args, { cwd: String(item()?.checkout_path) });
      return running.then(({ stderr }) => stderr).catch(({ stderr }) => stderr);
    };
    const push = ["push", "--quiet", "origin", "HEAD:refs/heads/mine"];
    const outside = ["-c", "http.extraHeader=Via: a tunnel"];
    expect(await git(...outside, ...push)).toContain("remote: Computers answer");
    expect(await git(...outside, "fetch")).toContain(`remote: ${secret}`);
    expect([await git(...push), await git("fetch", "--quiet")]).toEqual(["", ""]);
  },
  long,
);
