import { expect, onTestFinished, test } from "vitest";
import { agentMainThreadId } from "#shared/sync/deterministic-uuid.ts";
import { signIn } from "../sync/testing.ts";
import { ask } from "../test-requests.ts";
import { startTestService } from "../testing.ts";
import { TestThread } from "./testing.ts";

test("a teammate is made by description, and its deletion takes everybody's threads with it", async () => {
  const service = await startTestService({ timers: "manual" });
  onTestFinished(() => service.close());
  const anna = await signIn(service.url, "anna");
  const { spaceId } = anna;
  const ben = { ...(await signIn(service.url, "ben")), spaceId };
  await ask(service.url, "POST /dev/spaces", { email: ben.email, spaceId });

  const asking = new TestThread(service, anna);
  const description = "Invoice  helper\n\nMax checks our bills";
  const request = `Use the agent tool now to create an AI teammate from this description:\n\n${description}\n\nChoose a clear name, and more.`;
  await asking.finish(asking.post(request));
  const [agent] = service.select("SELECT id, name, description FROM agents WHERE kind = 'custom'");
  const agentId = String(agent?.id);
  expect(agent).toMatchObject({ name: "Invoice helper Max", description });
  expect(service.select("SELECT id, agent_id FROM threads WHERE is_main = 1")).toEqual([
    { id: await agentMainThreadId(spaceId, anna.userId, agentId), agent_id: agentId },
  ]);

  await asking.finish(asking.post(request.replace("Invoice", "invoice")));
  expect(service.select("SELECT id FROM agents WHERE kind = 'custom'")).toEqual([{ id: agentId }]);
  const said = JSON.stringify(asking.segmentsOf(asking.messages.at(-1)));
  expect(said).toContain("called invoice helper Max already");

  const bens = new TestThread(service, ben);
  await ben.upload([bens.put({ agent_id: agentId })]);
  await bens.post("[mock:text-only]");
  await anna.upload([{ table: "agents", op: "PATCH", id: agentId, data: { deleted_at: 5 } }]);
  service.clock.advance(5_000);
  expect(service.select("SELECT id FROM threads")).toEqual([{ id: asking.id }]);
  expect(bens.messages).toEqual([]);
});
