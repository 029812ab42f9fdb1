import { expect, onTestFinished, test } from "vitest";
import { TestThread } from "../conversation/testing.ts";
import { signIn } from "../sync/testing.ts";
import { ask } from "../test-requests.ts";
import { startTestService } from "../testing.ts";

test("a message fills the vault, with one shop however often it is sent", async () => {
  const service = await startTestService({ timers: "manual" });
  onTestFinished(() => service.close());
  const { clock, select, url } = service;
  const anna = await signIn(url, "anna");
  const thread = new TestThread(service, anna);
  for (const message of ["[mock:vault]", "[mock:vault,2000]"]) {
    const line = await thread.post(message);
    for (let beat = 0; beat < 100 && thread.row?.status !== "idle"; beat++) clock.advance(50);
    await line.read();
  }
  const named = select("SELECT id, name FROM secrets WHERE type <> 'api_key' ORDER BY name");
  expect(named.map(({ name }) => name)).toEqual([
    "Old import",
    "Orders",
    "Payment settings",
    "Wholesale market",
  ]);
  expect(select("SELECT count(*) AS keys FROM secret_values")).toEqual([{ keys: 2004 }]);
  const path = `/spaces/${anna.spaceId}/secrets/${named[2]?.id}/reveal`;
  const { payload } = (await ask(url, `GET ${path}`, null, anna.token)).body;
  expect(payload).toMatchObject({ account: 4711, live: false });
});
