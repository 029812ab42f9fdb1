// @vitest-environment happy-dom
import { expect, test } from "vitest";
import type { OutgoingRequest, Session } from "#platform/desktop/contract.ts";
import { argumentsOf, servingShell } from "../testing.ts";

/**
 * Written in lower case, so that the row with the upper-case address shows that case does not
 * matter.
 */
const id = "6b95f56c-0e43-4d98-ba04-9d264ccc8e5c";

test.each([
  [`http://tovane-${id}.apps.localhost:4680/page?x=1`, "install"],
  [`https://local-tovane-${id.toUpperCase()}-p0-server.apps.localhost/`, "install"],
  ["https://local--shop.apps.localhost/", "slug"],
  [`https://ui-${id}.tunnel.apps.localhost/`, null],
  [`https://a.tovane-${id}.apps.localhost/`, null],
  ["https://api.apps.localhost/", null],
  [`https://tovane-${id}.apps.localhost.evil.example/`, null],
  [`https://evil.example/tovane-${id}.apps.localhost/`, null],
  [`https://x@evil.example/?${id}`, null],
])("a request to %s tells by: %s", async (url, token) => {
  const { host, openWindow } = servingShell();
  const { apps, app, debug } = (await openWindow()).tovane;
  await apps.setIdentityToken(id, "install", 0);
  await apps.setIdentityToken("host:local--shop.apps.localhost", "slug", 0);
  // This host has a token too, yet its row expects null: the address must not lead to the key it
  // is stored under.
  await apps.setIdentityToken("host:api.apps.localhost", "service", 0);
  expect(await debug.appIdentityForUrl(url)).toBe(token);

  await app.createView({ tabId: "a", partition: "persist:apps" });
  await app.createView({ tabId: "b", partition: "persist:apps" });
  const handlers = argumentsOf(host, "onBeforeSendHeaders") as Parameters<
    Session["onBeforeSendHeaders"]
  >[];
  // Both views share a partition, and a session is stamped only once, so two views leave one
  // handler.
  expect(handlers).toHaveLength(1);
  // Element 1 is the handler. The address patterns before it are not applied here, so it has to
  // turn down foreign hosts by itself.
  const send = (headers: OutgoingRequest["headers"]) =>
    handlers[0]?.[1]({ url, method: "GET", headers });
  const stamped = { Accept: "*/*", "x-tovane-app-token": token };
  expect(send({ Accept: "*/*" })).toEqual(token ? stamped : undefined);
  // A filled header that the request brings along wins, however its name is cased.
  expect(send({ "X-Tovane-App-Token": "own" })).toBeUndefined();
});
