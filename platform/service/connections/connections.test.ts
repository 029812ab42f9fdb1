/*
 * Drives the connection routes of a running service over HTTP, then looks into its database to see
 * what they left there. A helper starts a fresh service for the calling test, writes the given
 * connectors into the apps table and signs in a user, whose space all later calls address. The
 * clock is manual, so an expiry time can be compared to the millisecond. An account is a drive
 * item; its credentials lie in separate secret tables, which is why the tests check both sides.
 */
import { randomUUID } from "node:crypto";
import { expect, onTestFinished, test } from "vitest";
import type { SqlRow } from "#shared/sync/engine.ts";
import { signIn } from "../sync/testing.ts";
import { ask } from "../test-requests.ts";
import { startTestService } from "../testing.ts";

const fields = [
  { key: "region", label: "Region", kind: "select", options: [{ value: "eu", label: "Europe" }] },
  { key: "email", label: "Email", required: true },
  { key: "token", label: "Token", required: true, secret: true },
];

/**
 * Takes connector ids mapped to their definitions. Extra rows or changes to a row can be written
 * afterwards, as the tests do for agents and for connectors that may not be used.
 */
async function startWithConnectors(setups: Record<string, object>) {
  const service = await startTestService({ timers: "manual" });
  onTestFinished(service.close);
  const { url, select, writeRow } = service;
  for (const [id, definition] of Object.entries(setups)) {
    const row = { slug: id, title: id, source: '{"type":"system"}', is_listed_in_store: 1 };
    writeRow("apps", id, { ...row, definition: JSON.stringify(definition) });
  }
  const anna = await signIn(url, "anna");
  // The route is a method and a path parted by one space. The last argument changes whose token is
  // sent but not the space, so passing another user tries that user's access to Anna's space.
  const call = (route: string, body: object | null = null, { token } = anna) => {
    const [method, path] = route.split(" ");
    return ask(url, `${method} /spaces/${anna.spaceId}/connections/${path}`, body, token);
  };
  const start = (connector: string, installationId: string = randomUUID()) =>
    call(`POST installations/${connector}/start`, { installationId });
  const accounts = () => select("SELECT * FROM drive_items WHERE app_id IS NOT NULL");
  return { ...service, anna, call, start, accounts };
}

const identityOf = ({ app_installation_identity }: SqlRow) =>
  JSON.parse(String(app_installation_identity));

test("a form connects an account, whose credentials nobody sees and which go with it", async () => {
  const { accounts, anna, call, select, start, url, writeRow } = await startWithConnectors({
    mail: { setup: { type: "form", fields } },
  });
  const id = randomUUID();
  expect((await start("mail", id)).body).toEqual({ type: "form", installationId: id });
  const submit = (values: object) =>
    call(`POST installations/${id}/submit`, { definitionId: "mail", values });
  // The blank token is trimmed to nothing and counts as missing; the other begins with "wrong" and
  // is not accepted. Both messages carry the field's label. The region may be left out, as it is
  // not required.
  const refusals = [
    { email: "a@b.c", token: " " },
    { email: "a@b.c", token: "wrong one" },
  ];
  for (const values of refusals) {
    const { status, body } = await submit(values);
    expect([status, body.error]).toEqual([400, expect.stringContaining("Token")]);
  }
  // Typed fields come before chosen ones, so the email is the name although the region stands
  // first in the list. The value "eu" becomes its label "Europe", and the token is skipped because
  // it is secret.
  const identity = { displayName: "a@b.c", descriptor: "Europe" };
  const values = { region: "eu", email: "a@b.c", token: "open sesame" };
  expect((await submit(values)).body).toEqual({ identity });
  expect(accounts()).toEqual([
    expect.objectContaining({ id, path: "", app_id: "mail", app_installation_state: "installed" }),
  ]);
  const [secret] = select("SELECT * FROM secrets");
  expect(secret).toMatchObject({ id: accounts()[0]?.credential_id, type: "app_credential" });
  // The whole row is searched, so the token may not show up in any column.
  expect(JSON.stringify(secret)).not.toContain("sesame");
  expect(select("SELECT secret_id FROM secret_values")).toEqual([{ secret_id: secret?.id }]);

  // Sync is no way around the routes: a client can neither change an account nor delete it by an
  // upload, and both operations come back as errors.
  const [change, removal] = [
    { table: "drive_items", op: "PATCH", id, data: { credential_id: "x", name: "y" } } as const,
    { table: "drive_items", op: "DELETE", id } as const,
  ];
  expect((await anna.upload([change, removal])).errors).toHaveLength(2);
  const granted = { space_id: anna.spaceId, app_installation_ids: `["${id}","other"]` };
  writeRow("agents", "helper", granted);
  const ben = await signIn(url, "ben");
  expect((await call(`DELETE installations/${id}`, null, ben)).status).toBe(404);
  // Deleting is repeatable: the second request finds nothing and still answers 200.
  for (const _ of ["there", "gone"]) {
    expect((await call(`DELETE installations/${id}`)).status).toBe(200);
  }
  expect([
    accounts(),
    select("SELECT * FROM secrets"),
    select("SELECT * FROM secret_values"),
  ]).toEqual([[], [], []]);
  // Only the deleted account leaves the agent's list; the other entry stays.
  const [helper] = select("SELECT app_installation_ids AS ids FROM agents WHERE id = 'helper'");
  expect(helper?.ids).toBe('["other"]');
});

test("an outside page connects once and not for ever, also after a form", async () => {
  const { accounts, call, clock, start } = await startWithConnectors({
    notes: { setup: { type: "page" }, maxInstallations: null },
    shop: { setup: { type: "form-page", fields } },
  });
  const id = randomUUID();
  const allow = async (page: string, name = "Anna") =>
    (await fetch(page, { method: "POST", body: new URLSearchParams({ name }) })).status;
  const status = async () => (await call(`GET installations/${id}/status`)).body.phase;

  const { url, expiresAt } = (await start("notes", id)).body;
  expect([Date.parse(expiresAt) - clock.now(), await status()]).toEqual([3_600_000, "pending"]);
  // The order counts: the first post uses the page up, so the second gets 410.
  expect([await allow(url), await allow(url), await status()]).toEqual([200, 410, "complete"]);

  const shopId = randomUUID();
  await start("shop", shopId);
  const values = { email: "a@b.c", token: "t" };
  const form = { definitionId: "shop", values };
  const answer = (await call(`POST installations/${shopId}/submit`, form)).body;
  // The form alone connects nothing yet. The one account counted here is that of "notes".
  expect([answer.type, accounts().length]).toEqual(["redirect", 1]);
  await allow(answer.url, "Shop & Co");
  expect(accounts().map((row) => identityOf(row).displayName)).toEqual(["Anna", "Shop & Co"]);
});

test("a space has as many accounts as a connector allows, and mends them", async () => {
  const { accounts, call, start, url, writeRow } = await startWithConnectors({
    clock: { setup: { type: "none" } },
    two: { setup: { type: "page" }, maxInstallations: 2 },
    soon: { setup: { type: "none" } },
    app: { setup: { type: "none" } },
  });
  writeRow("apps", "soon", { availability: "coming_soon" });
  writeRow("apps", "app", { source: '{"type":"app"}' });
  const id = randomUUID();
  const statuses = async (...connectors: string[]) => {
    const answers = [];
    for (const connector of connectors) answers.push((await start(connector)).status);
    return answers;
  };
  // The answer to the first request may have been lost.
  expect([(await start("clock", id)).body, (await start("clock", id)).body]).toEqual([
    { type: "complete" },
    { type: "complete" },
  ]);
  // In order: "clock" already has its one account, "soon" is not available yet, "nothing" has no
  // row, "app" is not of the system, and "two" still has room.
  expect(await statuses("clock", "soon", "nothing", "app", "two")).toEqual([
    409, 409, 404, 404, 200,
  ]);
  // The id already belongs to the account of "clock", so another connector cannot take it.
  expect((await start("two", id)).status).toBe(400);

  const error = { code: "expired", message: "Sign in again" };
  const state = { installationId: id, state: "reconnect_required", error };
  await ask(url, "POST /dev/connections", state);
  expect((await call(`GET installations/${id}/status`)).body.phase).toBe("pending");
  // This connector has no setup step, so reconnecting installs it at once and clears the error.
  await call(`POST installations/${id}/reconnect`);
  expect(accounts()).toEqual([
    expect.objectContaining({ app_installation_state: "installed", app_installation_error: null }),
  ]);
});
