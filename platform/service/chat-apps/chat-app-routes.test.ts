/*
 * Walks the setup of a chat app over HTTP: a start answers the address of a page, and a POST to
 * that page writes the account row.
 */
import { expect, onTestFinished, test } from "vitest";
import { signIn } from "../sync/testing.ts";
import { ask } from "../test-requests.ts";
import { startTestService } from "../testing.ts";

test("only a member starts a setup, whose page connects once", async () => {
  const { url, select, close } = await startTestService();
  onTestFinished(close);
  const [anna, ben] = [await signIn(url, "anna"), await signIn(url, "ben")];
  const start = (provider: string, { token } = anna) =>
    ask(url, `POST /spaces/${anna.spaceId}/messaging/${provider}/start`, {}, token);
  // Redirects stay unfollowed, so that the 303 itself can be read.
  const connect = async (page: string) =>
    (await fetch(page, { method: "POST", redirect: "manual" })).status;

  expect([(await start("slack", ben)).status, (await start("pigeon")).status]).toEqual([404, 404]);
  const page = (await start("slack")).body.url;
  // The first POST closes the key, so the second finds no setup and gets 410.
  expect([await connect(page), await connect(page)]).toEqual([303, 410]);
  expect(select("SELECT provider FROM messaging_agent_accounts")).toEqual([{ provider: "slack" }]);
});
