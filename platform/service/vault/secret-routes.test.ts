import { mkdtempSync, renameSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { Tokens } from "../auth/tokens.ts";
import type { Database } from "../database.ts";
import { signInAsMember } from "../spaces/testing.ts";
import { signIn } from "../sync/testing.ts";
import { ask } from "../test-requests.ts";
import { startTestService } from "../testing.ts";

async function startWithVault() {
  const folder = mkdtempSync(join(tmpdir(), "vault-"));
  const service = await startTestService({ file: join(folder, "service.db") });
  onTestFinished(async () => {
    await service.close();
    rmSync(folder, { recursive: true });
  });
  const anna = await signIn(service.url, "anna");
  const call = (route: string, body: object | null = null, { spaceId, token } = anna) => {
    const [method, path] = route.split(" ");
    return ask(service.url, `${method} /spaces/${spaceId}/secrets${path}`, body, token);
  };
  const add = async (route: string, body: object): Promise<string> =>
    (await call(`POST ${route}`, body)).body.id;
  const reveal = async (id: string) => (await call(`GET /${id}/reveal`)).body.payload;
  return { ...service, folder, anna, call, add, reveal };
}

const password = { key: "password", source: "payload", type: "password" };
const login = {
  type: "login",
  name: " Shop ",
  payload: { password: "open sesame", note: "blue" },
  metadata: { city: "Rome" },
  fields: [password],
};

test("a secret is stored, read, changed and deleted with its value", async () => {
  const { add, anna, call, reveal, select, url } = await startWithVault();
  const id = await add("", login);
  const [row] = select("SELECT * FROM secrets");
  expect(row).toMatchObject({ id, name: "Shop", body_mode: "fields", metadata: '{"city":"Rome"}' });
  expect(JSON.stringify(row)).not.toContain("sesame");
  const answer = await fetch(`${url}/spaces/${anna.spaceId}/secrets/${id}/reveal`, {
    headers: { Authorization: `Bearer ${anna.token}` },
  });
  expect(answer.headers.get("Cache-Control")).toBe("no-store");
  expect(await answer.json()).toEqual({ payload: login.payload });

  await call(`PUT /${id}`, { metadata: {}, name: "Market" });
  expect(await reveal(id)).toEqual(login.payload);
  await call(`PUT /${id}`, { payload: { password: "new" } });
  const [changed] = select("SELECT * FROM secrets");
  expect(changed).toMatchObject({ name: "Market", metadata: "{}", fields: row?.fields });
  expect(await reveal(id)).toEqual({ password: "new" });
  const odd = JSON.parse('{ "__proto__": "kept" }');
  await call(`PUT /${id}`, { payload: odd, metadata: odd });
  expect(Object.entries(await reveal(id))).toEqual([["__proto__", "kept"]]);
  expect(select("SELECT metadata FROM secrets")).toEqual([{ metadata: JSON.stringify(odd) }]);

  expect((await call(`DELETE /${id}`)).status).toBe(200);
  expect([select("SELECT * FROM secrets"), select("SELECT * FROM secret_values")]).toEqual([
    [],
    [],
  ]);
});

test("what fills forms is listed with the name of its owner, but without its other values", async () => {
  const { add, anna, call, url } = await startWithVault();
  const fieldOf = (key: string, type = key, source = "payload") => ({ key, source, type });
  const market = await add("", {
    ...login,
    payload: { url: "market.test", username: "", email: "a@b.test", password: "open sesame" },
    metadata: { url_2: "https://shop.test" },
    fields: [
      ...["url", "username", "email", "password", "totp-secret"].map((key) => fieldOf(key)),
      fieldOf("url_2", "url", "metadata"),
    ],
  });
  const card = await add("", {
    type: "custom",
    name: "Card",
    payload: { email: "a@b.test", number: "1234 5678 9012 3456" },
    fields: [fieldOf("email"), fieldOf("number", "cc-number")],
  });
  await add("", { ...login, type: "custom", fields: [fieldOf("note")] });
  await add("", { ...login, type: "api_key" });

  const answer = await fetch(`${url}/spaces/${anna.spaceId}/secrets/fill`, {
    headers: { Authorization: `Bearer ${anna.token}` },
  });
  expect(answer.headers.get("Cache-Control")).toBe("no-store");
  const { secrets } = await answer.json();
  expect(secrets).toHaveLength(2);
  expect(secrets).toEqual(
    expect.arrayContaining([
      {
        id: market,
        name: "Shop",
        urls: ["market.test", "https://shop.test"],
        identifier: "a@b.test",
        types: ["url", "email", "password"],
      },
      { id: card, name: "Card", urls: [], identifier: "3456", types: ["email", "cc-number"] },
    ]),
  );
  const ben = { ...(await signIn(url, "ben")), spaceId: anna.spaceId };
  expect((await call("GET /fill", null, ben)).status).toBe(404);
});

test("a request that is sent again, for want of an answer, stores one secret", async () => {
  const { anna, select, url } = await startWithVault();
  const send = async () => {
    const headers = { Authorization: `Bearer ${anna.token}`, "Idempotency-Key": "first" };
    const body = JSON.stringify(login);
    return fetch(`${url}/spaces/${anna.spaceId}/secrets`, { method: "POST", headers, body });
  };
  const ids = [await (await send()).json(), await (await send()).json()];
  const [{ id } = {}, ...others] = select("SELECT id FROM secrets");
  expect([ids, others]).toEqual([[{ id }, { id }], []]);
});

test("what is no secret is refused, and nothing of it is told or logged", async () => {
  const log = vi.spyOn(console, "error").mockReturnValue();
  const { anna, call, select, url } = await startWithVault();
  const bodies: [number, object][] = [
    [400, { ...login, name: "  " }],
    [400, { ...login, fields: [{ ...password, type: "open sesame" }] }],
    [400, { ...login, fields: [{ ...password, source: "open sesame" }] }],
    [400, { ...login, type: "app_credential" }],
    [400, { ...login, name: "open sesame".repeat(19) }],
    [400, { ...login, fields: [{ ...password, key: "open sesame".repeat(19) }] }],
    [413, { ...login, payload: { note: "open sesame".repeat(100_000) } }],
    [404, { ...login, collectionId: "open sesame" }],
  ];
  for (const [status, body] of bodies) {
    const answer = await call("POST ", body);
    expect(answer.status).toBe(status);
    expect(JSON.stringify(answer.body)).not.toContain("sesame");
  }
  const broken = await fetch(`${url}/spaces/${anna.spaceId}/secrets`, {
    method: "POST",
    headers: { Authorization: `Bearer ${anna.token}` },
    body: '{"payload": open sesame',
  });
  expect([broken.status, (await broken.text()).includes("sesame")]).toEqual([400, false]);
  expect(select("SELECT * FROM secrets")).toEqual([]);
  expect(log).not.toHaveBeenCalled();
  log.mockRestore();
});

test("who is no member finds nothing, and a computer gets nothing", async () => {
  const { add, anna, call, clock, select, url, writeRow } = await startWithVault();
  const collectionId = await add("/collections", { name: "Shop" });
  const id = await add("", { ...login, collectionId });
  const ben = await signIn(url, "ben");
  const stranger = { ...ben, spaceId: anna.spaceId };
  const routes = [
    `GET /${id}/reveal`,
    `PUT /${id}`,
    `PATCH /${id}/scope`,
    `DELETE /${id}`,
    `PATCH /collections/${collectionId}`,
    `DELETE /collections/${collectionId}`,
    `POST /collections/${collectionId}/environments`,
  ];
  for (const route of routes) {
    const body = route.startsWith("GET") ? null : { name: "Mine" };
    for (const caller of [stranger, ben]) {
      expect([route, (await call(route, body, caller)).status]).toEqual([route, 404]);
    }
  }
  const own = await call("POST ", { ...login, collectionId }, ben);
  expect(own.status).toBe(404);

  const computer = { space_id: anna.spaceId, computer_id: "office" };
  writeRow("computer_space_memberships", "m", computer);
  const tokens = new Tokens({ all: select } as unknown as Database, clock, 900);
  const office = { ...anna, token: await tokens.sign("office") };
  expect((await call(`GET /${id}/reveal`, null, office)).status).toBe(403);
  expect(select("SELECT id, collection_id FROM secrets")).toEqual([
    { id, collection_id: collectionId },
  ]);
});

test("a member's token for repositories is theirs alone, and admins only delete it", async () => {
  const service = await startWithVault();
  const { add, anna, call, select, url } = service;
  const [ben, carla] = await Promise.all(
    ["ben", "carla"].map((name) => signInAsMember(service, anna, name)),
  );
  const save = async () => {
    const route = `POST /spaces/${anna.spaceId}/git/credentials/pat`;
    return (await ask(url, route, { name: "Notes", token: "open-sesame" }, ben?.token)).body.id;
  };
  const [first, second] = [await save(), await save()];
  const collectionId = await add("/collections", { name: "Shop" });
  const scope = { collectionId, environmentId: null };
  const gitRoute = `DELETE /spaces/${anna.spaceId}/git/credentials/${first}`;
  const statuses = async (user = anna) => [
    (await call(`GET /${first}/reveal`, null, user)).status,
    (await call(`PUT /${first}`, { fields: [] }, user)).status,
    (await call(`PATCH /${first}/scope`, scope, user)).status,
    (await call(`DELETE /collections/${collectionId}`, null, user)).status,
    (await ask(url, gitRoute, null, user.token)).status,
    (await call(`DELETE /${second}`, null, user)).status,
  ];
  expect((await call(`PATCH /${first}/scope`, scope, ben)).status).toBe(200);
  expect(await statuses(carla)).toEqual([403, 403, 403, 403, 403, 403]);
  expect((await call(`GET /${first}/reveal`, null, ben)).body.payload.token).toBe("open-sesame");
  expect(await statuses(anna)).toEqual([403, 403, 403, 200, 200, 200]);
  expect(select("SELECT id FROM secrets")).toEqual([]);
});

test("a group gets a free slug, and takes all that belongs to it along", async () => {
  const { add, anna, call, select, writeRow } = await startWithVault();
  const make = async (path: string, names: object) =>
    (await call(`POST /collections${path}`, names)).body;
  const shop = await make("", { name: "My Shop" });
  const other = await make("", { name: "x", slug: "my-shop" });
  expect([shop.slug, other.slug]).toEqual(["my-shop", "my-shop-2"]);
  const live = await make(`/${shop.id}/environments`, { name: "Live", slug: "" });
  expect(live.slug).toBe("live");
  await call(`PATCH /collections/${other.id}`, { name: "Market" });
  await call(`PATCH /collections/${shop.id}/environments/${live.id}`, { name: "L", slug: "live" });
  expect(select("SELECT name, slug FROM secret_collections ORDER BY name")).toEqual([
    { name: "Market", slug: "my-shop-2" },
    { name: "My Shop", slug: "my-shop" },
  ]);
  expect(select("SELECT name, slug FROM secret_environments")).toEqual([
    { name: "L", slug: "live" },
  ]);

  const kept = await add("", login);
  const moved = await add("", login);
  const move = async (scope: object) => (await call(`PATCH /${moved}/scope`, scope)).status;
  expect([
    await move({ collectionId: other.id, environmentId: live.id }),
    await move({ collectionId: null, environmentId: live.id }),
    await move({ collectionId: shop.id, environmentId: live.id }),
  ]).toEqual([404, 404, 200]);
  const inShop = { space_id: anna.spaceId, collection_id: shop.id };
  writeRow("secrets", "connection", { ...inShop, type: "app_credential" });
  const account = { space_id: anna.spaceId, type: "app", path: "", app_id: "mail" };
  writeRow("drive_items", "account", { ...account, credential_id: "connection" });
  expect((await call("PUT /connection", { name: "x" })).status).toBe(403);
  expect((await call("GET /connection/reveal")).status).toBe(403);

  expect((await call(`DELETE /collections/${shop.id}`)).status).toBe(200);
  expect(select("SELECT id FROM secrets")).toEqual([{ id: kept }]);
  expect(select("SELECT secret_id FROM secret_values")).toEqual([{ secret_id: kept }]);
  expect(select("SELECT id FROM secret_environments")).toEqual([]);
  expect(select("SELECT id FROM drive_items WHERE id = 'account'")).toEqual([]);
});

test("without its key the vault is closed, and opens with the same one again", async () => {
  const { add, call, folder, reveal } = await startWithVault();
  const id = await add("", login);
  const key = join(folder, "vault.key");
  renameSync(key, `${key}.away`);
  expect((await call(`GET /${id}/reveal`)).status).toBe(503);
  expect((await call("POST ", login)).status).toBe(503);
  renameSync(`${key}.away`, key);
  expect(await reveal(id)).toEqual(login.payload);
});
