/*
 * Checks on a running test service that a message in a thread fills a space with the store's
 * extensions, and that another empties it. The rows in the database are compared with the package
 * that comes over HTTP, so the stored hash has to be that of the bytes sent.
 */
import { createHash } from "node:crypto";
import { once } from "node:events";
import { get } from "node:http";
import { buffer } from "node:stream/consumers";
import { expect, onTestFinished, test } from "vitest";
import { TestThread } from "../conversation/testing.ts";
import { signIn } from "../sync/testing.ts";
import { startTestService } from "../testing.ts";

test("a space gets each extension of the store once, with the package that the store sends", async () => {
  const service = await startTestService({ timers: "manual" });
  onTestFinished(() => service.close());
  const thread = new TestThread(service, await signIn(service.url, "anna"));
  const installed = () =>
    service.select(`
      SELECT extension_id, version, name, bundle_hash, host_permissions, site_access_mode
      FROM browser_extensions e
      LEFT JOIN browser_extension_preferences p ON p.browser_extension_id = e.id
      ORDER BY name`);

  // The second time has to find the rows of the first: doubles would end up in `others`.
  for (const _ of [1, 2]) await thread.finish(thread.post("[mock:extensions]"));
  const [reader, shelf, ...others] = installed();
  const [sent] = await once(
    get(`${service.url}/packages/${reader?.extension_id}.crx`, {
      headers: { Host: "webstore.localhost" },
    }),
    "response",
  );
  expect(others).toEqual([]);
  expect(shelf).toMatchObject({ name: "Shelf", host_permissions: '["<all_urls>"]' });
  expect(reader).toMatchObject({
    name: "Reader",
    version: "1.0.0",
    bundle_hash: createHash("sha256")
      .update(await buffer(sent))
      .digest("hex"),
    host_permissions: '["http://*/*","https://*/*"]',
    site_access_mode: "all-sites",
  });

  await thread.finish(thread.post("[mock:extensions,none]"));
  expect(installed()).toEqual([]);
  // Asked for by itself, since the join above starts from the extensions and would not show
  // preferences left without one.
  expect(service.select("SELECT id FROM browser_extension_preferences")).toEqual([]);
});
