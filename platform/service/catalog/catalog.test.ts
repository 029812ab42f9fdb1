/*
 * Checks the routes of the catalogue over requests to a running test service, and reads its tables
 * directly to see what they left behind. Each test starts a service of its own with one user
 * signed in, so rows and counts don't leak between tests. Further users are signed in where a test
 * needs somebody from another space.
 */
import { randomUUID } from "node:crypto";
import { expect, onTestFinished, test } from "vitest";
import type { SqlRow } from "#shared/sync/engine.ts";
import { readAppDefinition } from "#shared/types/app-definition.ts";
import { signIn, type TestUser } from "../sync/testing.ts";
import { ask } from "../test-requests.ts";
import { startTestService } from "../testing.ts";

async function start() {
  const service = await startTestService({ timers: "manual" });
  onTestFinished(service.close);
  const { select, url } = service;
  const anna = await signIn(url, "anna");
  // Requests go out as Anna unless another user is passed as the third argument.
  const call = (route: string, body: object | null = null, { token } = anna) =>
    ask(url, route, body, token);
  const app = (slug: string) => select("SELECT * FROM apps WHERE slug = ?", [slug])[0] as SqlRow;
  // Takes in all spaces and rows marked as deleted, so an empty result means that no row is left
  // at all.
  const installed = () => select("SELECT * FROM drive_items WHERE app_id IS NOT NULL");
  return { ...service, anna, app, call, installed };
}

test("every way to connect an account is in the catalogue", async () => {
  const { select } = await start();
  const setups = select("SELECT definition FROM apps").map(({ definition }) => {
    return readAppDefinition(definition).setup?.type;
  });
  // Equal sets fail in both directions: when a kind loses its last entry, and when an entry brings
  // a kind not named here.
  expect(new Set(setups)).toEqual(new Set(["none", "form", "page", "form-page"]));
});

test("an app is installed once, counted, and gone after the uninstall", async () => {
  const { anna, app, call, installed } = await start();
  const { spaceId } = anna;
  const install = () => call("POST /apps/recipe-box/install", { spaceId });
  expect(await install()).toMatchObject({ status: 200, body: {} });
  // The repeated install must not add a row or raise the count, which the two checks below would
  // show.
  await install();
  expect(installed()).toEqual([
    expect.objectContaining({ path: "Recipe box", app_installation_state: "installed" }),
  ]);
  // The install route writes no such fields itself; they have to follow from the row in
  // drive_items.
  expect(app("recipe-box")).toMatchObject({
    install_count: 1,
    installed_space_ids: JSON.stringify([spaceId]),
  });
  const itemId = installed()[0]?.id;
  expect((await call(`POST /apps/${itemId}/uninstall`)).status).toBe(200);
  expect(installed()).toEqual([]);
  expect(app("recipe-box")).toMatchObject({ install_count: 0, installed_space_ids: "[]" });
});

test.each([
  ["postbox", 409],
  ["weatherglass", 409],
  ["unknown", 404],
])("%s can't be installed", async (id, status) => {
  const { anna, call } = await start();
  const answer = await call(`POST /apps/${id}/install`, { spaceId: anna.spaceId });
  expect(answer.status).toBe(status);
});

test("an app that is private to a space comes into no other, whoever knows its id", async () => {
  const { anna, call, installed, url, writeRow } = await start();
  const appId = randomUUID();
  // Unlisted, so owning it is the one thing that opens it to a space.
  writeRow("apps", appId, { space_id: anna.spaceId, slug: "plans", is_listed_in_store: 0 });
  const ben = await signIn(url, "ben");
  const install = ({ spaceId }: TestUser, user: TestUser) =>
    call(`POST /apps/${appId}/install`, { spaceId }, user);
  expect((await install(ben, ben)).status).toBe(404);
  const item = { space_id: ben.spaceId, path: "plans", name: "plans", type: "app", app_id: appId };
  // The second way in: Ben uploads the row himself instead of asking the route, and it must not be
  // stored either.
  await ben.upload([{ table: "drive_items", op: "PUT", id: randomUUID(), data: item }]);
  expect(installed()).toEqual([]);
  expect((await install(anna, anna)).status).toBe(200);
});

test("a space keeps its own apps, and strangers can do nothing with them", async () => {
  const { anna, call, installed, url, writeRow } = await start();
  const { spaceId } = anna;
  await call("POST /apps/recipe-box/install", { spaceId });
  const itemId = installed()[0]?.id;
  const ben = await signIn(url, "ben");
  // Ben sends the right space of the item, so the 404 comes from his missing membership and not
  // from a mismatch of spaces.
  for (const route of ["uninstall", "launch-identity"]) {
    const answer = await call(`POST /apps/${itemId}/${route}`, { spaceId }, ben);
    expect(answer.status).toBe(404);
  }
  // Turns the installed app into one that the space owns, which moves the uninstall from success
  // to the 409.
  writeRow("apps", "recipe-box", { space_id: spaceId });
  expect((await call(`POST /apps/${itemId}/uninstall`)).status).toBe(409);
});

test("an entry with a known slug takes its place, and keeps its count", async () => {
  const { anna, app, call, select } = await start();
  await call("POST /apps/recipe-box/install", { spaceId: anna.spaceId });
  const count = () => select("SELECT count(*) AS count FROM apps")[0]?.count;
  const before = Number(count());
  const definition = { launch: { type: "none" } };
  await call("POST /dev/catalog", [
    { slug: "recipe-box", title: "Cookbook", definition },
    { slug: "new", title: "New" },
  ]);
  // One of the two slugs was known, so two entries add one row.
  expect(count()).toBe(before + 1);
  // A field that the new entry leaves out ends up null, while the count of installs stays.
  expect(app("recipe-box")).toMatchObject({
    id: "recipe-box",
    title: "Cookbook",
    subtitle: null,
    definition: JSON.stringify(definition),
    install_count: 1,
  });
});
