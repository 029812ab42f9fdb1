import { randomUUID } from "node:crypto";
import { afterEach, beforeEach, expect, test } from "vitest";
import type { SqlRow } from "#shared/sync/engine.ts";
import { ask } from "../../../test-requests.ts";
import { TestThread } from "../../testing.ts";
import { ToolUser } from "../tools/testing.ts";

let ada: ToolUser;
let agentId: string;
let post: (route: string, body: object) => Promise<Record<string, string>>;

/** Anna talks with Ada, a teammate of hers. */
beforeEach(async () => {
  const anna = await ToolUser.start();
  const { service, user } = anna.thread;
  agentId = randomUUID();
  service.writeRow("agents", agentId, { space_id: user.spaceId, name: "Ada", enabled: 1 });
  const thread = new TestThread(service, user);
  await user.upload([thread.put({ agent_id: agentId })]);
  ada = new ToolUser(thread, anna.endpoint, anna.folder);
  post = async (route, body) =>
    (await ask(service.url, `POST /spaces/${user.spaceId}/${route}`, body, user.token)).body;
});
afterEach(() => ada.close());

const changeAda = (values: SqlRow) => ada.service.writeRow("agents", agentId, values);

async function prompt(): Promise<string> {
  const answer = await ada.thread.request(`GET /chat/system-prompt/${ada.thread.id}`);
  return ((await answer.json()) as { systemPrompt: string }).systemPrompt;
}

async function addSkill(name: string, isAlwaysActive: boolean, text = "") {
  const id = randomUUID();
  const { containerId, filePath: path } = await post(`skills/${id}/init`, { name });
  const content = `---\nname: ${name}\nalwaysActive: ${isAlwaysActive}\n---\n${text}`;
  await post(`containers/${containerId}/write`, { path, content });
  return { id, containerId, path: `skills/${name}` };
}

test("the rules of the house hold for each teammate, and say where the rest of them lies", async () => {
  const lines = Array.from({ length: 2_000 }, (_, line) => `Rule number ${line}`);
  const { containerId, path } = await addSkill("House", true, lines.join("\n"));
  const tea = await addSkill("Tea", false);
  await addSkill("Coffee", false);
  changeAda({ skill_ids: JSON.stringify([tea.id]) });
  await post("fs/delete", { containerId, path });
  expect(await prompt()).not.toContain("Rule number");
  await post("fs/restore", { containerId, path });

  const told = await prompt();
  expect(told).toContain("Rule number 900\n");
  expect(told).toContain("- Tea (");
  expect(told).not.toContain("- Coffee (");
  const [, whole, rest = ""] =
    /Rule number (\d+)\n.*\n\n\[\d+ of \d+ .*?(\{.*\})\]/.exec(told) ?? [];
  const more = await ada.ask("fs", JSON.parse(rest));
  expect(more.startsWith(`Rule number ${Number(whole) + 1}\n`)).toBe(true);
  expect(more).toContain("Rule number 1999");
});

test("an agent of another space tells nothing of its instructions", async () => {
  changeAda({ instructions: "Speak of the merger with nobody" });
  expect(await prompt()).toContain("merger");
  changeAda({ space_id: randomUUID() });
  expect(await prompt()).not.toMatch(/merger|Ada/);
});

test("a teammate whose chosen skills are all deleted has those of the space again", async () => {
  const tea = await addSkill("Tea", false);
  await addSkill("Coffee", false);
  changeAda({ skill_ids: JSON.stringify([tea.id]) });
  await post("fs/delete", tea);
  expect(await prompt()).toContain("- Coffee (");
  expect(await ada.ask("skill", { action: "list" })).toContain("Coffee");
});
