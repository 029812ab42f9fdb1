/*
 * Sends setup tokens of several shapes to the service, then looks at the one account row that is
 * left.
 */
import { expect, onTestFinished, test } from "vitest";
import { signIn } from "../sync/testing.ts";
import { ask } from "../test-requests.ts";
import { startTestService } from "../testing.ts";

test("a member's token connects its chat app to the assistant, once", async () => {
  const { url, select, close } = await startTestService();
  onTestFinished(close);
  const [anna, ben] = [await signIn(url, "anna"), await signIn(url, "ben")];
  const { spaceId } = anna;
  const complete = (token: string, user = anna) =>
    ask(url, "POST /messaging/setup/complete", { token, spaceId }, user.token);

  // Ben fails on membership, before his token is looked at.
  expect((await complete("telegram-1", ben)).status).toBe(404);
  expect((await complete("expired-1")).status).toBe(410);
  expect((await complete("pigeon-1")).body.error).toBe("This link is not valid.");
  expect((await complete("slack-1")).body).toEqual({ provider: "slack" });
  // The row's id is made from space and provider, so this second Slack setup writes the same row
  // again and the query below still finds one.
  expect((await complete("slack-2-back")).body.backLink).toMatch(/^http/);
  expect(
    select(`SELECT m.space_id, provider, m.status, kind
            FROM messaging_agent_accounts m LEFT JOIN agents a ON a.id = m.agent_id`),
  ).toEqual([{ space_id: spaceId, provider: "slack", status: "active", kind: "space_assistant" }]);
});
