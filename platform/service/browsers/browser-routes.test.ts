import { randomUUID } from "node:crypto";
import { expect, onTestFinished, test } from "vitest";
import type { SyncUploadOp } from "#shared/sync/upload.ts";
import { openTestComputer } from "../computers/testing.ts";
import { signIn, type TestUser } from "../sync/testing.ts";
import { ask } from "../test-requests.ts";
import { startTestService } from "../testing.ts";

/** A space with one computer, and how its members ask about browsers. */
async function openSpace() {
  const service = await startTestService({ timers: "manual" });
  onTestFinished(service.close);
  const anna = await signIn(service.url, "anna");
  const { spaceId } = anna;
  const device = { platform: "linux", label: "Laptop", deviceId: "laptop" };
  const register = `POST /spaces/${spaceId}/computers/register`;
  const { id: computerId } = (await ask(service.url, register, device, anna.token)).body;
  const askAs = ({ token }: TestUser, route: string, body?: object) =>
    ask(service.url, route.replace(" ", ` /spaces/${spaceId}/browsers/`), body, token);
  const count = (table: string) => service.select(`SELECT id FROM ${table}`).length;
  const profile = () => service.select("SELECT * FROM browser_profiles")[0];
  return { anna, askAs, computerId, count, profile, service, spaceId };
}

test("a session opens in the computer's own browser, and goes with its computer", async () => {
  const { anna, askAs, computerId, count, profile, service, spaceId } = await openSpace();
  const open = () => askAs(anna, "POST sessions", { computerId });
  const [first, second] = [(await open()).body, (await open()).body];
  expect(first).toMatchObject({ url: expect.any(String), protocol: "iframe" });
  expect(profile()).toMatchObject({ name: "Tovane browser", provider_ref: spaceId });
  expect([count("browser_profiles"), count("browser_tabs")]).toEqual([1, 2]);

  const ben = await signIn(service.url, "ben");
  expect((await askAs(ben, `DELETE sessions/${second.sessionId}`)).status).toBe(404);
  await askAs(anna, `DELETE sessions/${second.sessionId}`);
  expect([count("browser_windows"), count("browser_tabs")]).toEqual([1, 1]);

  const [membership] = service.select("SELECT id FROM computer_space_memberships");
  service.writeRow("computer_space_memberships", String(membership?.id), null);
  const tables = ["browser_profiles", "browser_sessions", "browser_windows", "browser_tabs"];
  expect(tables.map(count)).toEqual([0, 0, 0, 0]);
});

test("no browser claims a proxy or a solver, since there are none", async () => {
  const { anna, askAs, computerId, profile, service } = await openSpace();
  expect((await askAs(anna, "GET verification/availability")).body).toEqual({ available: false });
  await askAs(anna, "POST sessions", { computerId });
  const change = async (action: string, body?: object) => {
    const { status } = await askAs(anna, `POST profiles/${profile()?.id}/proxy/${action}`, body);
    service.clock.advance(60_000);
    const { proxy_config, proxy_state, proxy_reason } = profile() ?? {};
    return [status, proxy_config, proxy_state, proxy_reason];
  };
  const config = '{"country":"de"}';
  const missing = [200, config, "fallback-direct", expect.stringContaining("no proxy")];
  expect(await change("enable", { country: "de" })).toEqual(missing);
  for (const way of ["retry", "rotate"]) expect(await change(way)).toEqual(missing);
  expect(await change("disable")).toEqual([200, null, "direct", null]);
  expect((await change("retry"))[0]).toBe(409);
});

test("the user's own browser is connected once it is paired, whatever the client writes about it meanwhile", async () => {
  const { anna, askAs, computerId, profile, service, spaceId } = await openSpace();
  const route = "POST extension/connect";
  const { profile: made, session } = (
    await askAs(anna, route, { computerId, browser: "Brave Browser" })
  ).body;
  expect(profile()).toMatchObject({ provider: "brave", control_connection_state: "disconnected" });
  const pair = async (token: string) => {
    const page = await fetch(`${service.url}/extension-pair?token=${token}`, { method: "POST" });
    return [(await page.text()).includes("connected"), profile()?.control_connection_state];
  };
  expect(await pair(randomUUID())).toEqual([false, "disconnected"]);
  expect(await pair(session.id)).toEqual([true, "connected"]);

  const { name, provider } = made;
  const data = { computer_id: computerId, space_id: spaceId, name, provider };
  await anna.upload([{ table: "browser_profiles", op: "PUT", id: made.id, data }]);
  expect(profile()).toMatchObject({ control_connection_state: "connected" });

  await askAs(anna, "POST extension/disconnect", { profileId: made.id });
  expect(await pair(session.id)).toEqual([false, "disconnected"]);
});

test("what a device says of its tabs removes the closed ones, and it brings the others to the front", async () => {
  const { anna, askAs, computerId, service, spaceId } = await openSpace();
  const place = { computer_id: computerId, space_id: spaceId };
  service.writeRow("browser_sessions", "s", { ...place, profile_id: "p", provider: "tovane" });
  const rows = { a: "s", b: "s", c: "other" };
  for (const [id, session_id] of Object.entries(rows)) {
    service.writeRow("browser_tabs", id, { ...place, session_id, window_id: "w", active: 0 });
  }
  const answers: unknown[] = [{ ok: true }, { ok: false, code: "failed", message: "It hangs" }];
  const hello = { computerId, token: anna.token };
  const { received, send } = await openTestComputer(service.url, hello, ({ id }) => {
    send({ type: "rpc-response", id, result: answers.shift() });
  });
  const focus = (id: string) => askAs(anna, `POST tabs/${id}/focus`);
  expect(await focus("a")).toMatchObject({ status: 200 });
  const identity = { browserTabId: "a", sessionId: "s", profileId: "p", spaceId };
  const method = "browser.engine.lifecycle.focus";
  expect(received.at(-1)).toMatchObject({ method, params: identity });
  expect(await focus("b")).toMatchObject({ status: 409, body: { error: "It hangs" } });
  const tabs = () => service.select("SELECT id, active FROM browser_tabs ORDER BY id");
  expect(tabs().map(({ active }) => active)).toEqual([1, 0, 0]);

  send({ type: "browser-tabs", sessions: [{ id: "s", tabIds: ["b", "new"] }] });
  await expect.poll(() => tabs().map(({ id }) => id)).toEqual(["b", "c"]);
});

test("the first page of a desktop program takes the place of what was made up, and a new one reopens its session", async () => {
  const { anna, askAs, computerId, service, spaceId } = await openSpace();
  await askAs(anna, "POST sessions", { computerId });
  const place = { computer_id: computerId, space_id: spaceId, provider: "tovane" };
  const [profile, session, window, ...tabs] = Array.from({ length: 5 }, () => randomUUID());
  const rows = [
    { table: "browser_profiles", id: profile, data: { ...place, name: "Tovane browser" } },
    { table: "browser_sessions", id: session, data: { ...place, profile_id: profile } },
    {
      table: "browser_windows",
      id: window,
      data: { ...place, session_id: session, provider_window_id: "1" },
    },
  ];
  const openTab = (id = "") => {
    const data = { ...place, session_id: session, window_id: window };
    return { table: "browser_tabs", id, data };
  };
  const upload = (written: { table: string; id?: string; data: object }[]) =>
    anna.upload(written.map((row) => ({ op: "PUT", ...row }) as SyncUploadOp));
  await upload([...rows, openTab(tabs[0])]);
  const ids = (table: string) => service.select(`SELECT id FROM ${table}`).map(({ id }) => id);
  const tables = ["browser_profiles", "browser_sessions", "browser_tabs"];
  expect(tables.map(ids)).toEqual([[profile], [session], [tabs[0]]]);

  const endings = () => service.select("SELECT ended_at FROM browser_sessions");
  await askAs(anna, `DELETE sessions/${session}`);
  expect(endings()).toEqual([{ ended_at: expect.any(Number) }]);
  await upload([openTab(tabs[1])]);
  expect([endings(), ids("browser_windows")]).toEqual([[{ ended_at: null }], [window]]);

  // Another account of the device leaves the first one its browser, whatever was made up there since.
  await askAs(anna, "POST sessions", { computerId });
  const other = randomUUID();
  await upload([{ ...rows[1], id: randomUUID(), data: { ...place, profile_id: other } } as never]);
  expect(ids("browser_profiles")).toEqual([profile]);
});
