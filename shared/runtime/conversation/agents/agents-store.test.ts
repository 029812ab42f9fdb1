/*
 * Runs the agents store on pages that share one test setup, some tests with two pages to see a
 * change reach the other. Writes come back through sync, so the tests wait with `until` before
 * reading what a row should hold. They cover creating, editing, granting, deleting, the editor's
 * draft and lock, and expansion.
 */
import { expect, test, vi } from "vitest";
import { until } from "#platform/sync-engine/testing.ts";
import { startPages, textsOf } from "../../../../tests/helpers/thread-device.ts";
import { DEFAULT_AGENT_AVATAR } from "../../../types/avatar.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { type AgentProfileInput, agentFormToProfile, defaultAgentForm } from "./agent-form.ts";

const profile = (fields: Partial<AgentProfileInput> = {}): AgentProfileInput => ({
  ...agentFormToProfile(defaultAgentForm),
  name: "Ada Byron",
  description: "Counts",
  ...fields,
});

/**
 * Waits until the new agent shows up in the store's rows, because the tests look it up by id
 * straight away.
 */
async function create({ agents }: AppRuntime, fields?: Partial<AgentProfileInput>) {
  const { agentId, threadId } = await agents.save(profile(fields));
  await until(() => agents.agentById(agentId) !== null);
  return { agentId, threadId: threadId ?? "" };
}

/**
 * Read from the raw row, as the agent view does not carry this column.
 */
const revisionOf = ({ agents }: AppRuntime, agentId: string) =>
  agents.rows.find(({ id }) => id === agentId)?.context_revision;

test("a teammate without instructions reaches other devices, with one main thread", async () => {
  const { openPage } = await startPages();
  const [page, other] = [await openPage(), await openPage()];
  // The uneven spaces and the null avatar exercise the normalising: the other page must see "Ada
  // Byron" and the default avatar.
  const { agentId, threadId } = await create(page, { name: " Ada  Byron ", avatarConfig: null });
  await until(() => other.agents.customAgents.length === 1);
  expect(other.agents.customAgents[0]).toMatchObject({
    name: "Ada Byron",
    avatarConfig: DEFAULT_AGENT_AVATAR,
    memoryAccess: "write",
    enabled: true,
  });
  // The second page arrives at the same thread id as the first, so no second main thread comes
  // about.
  expect(await other.agents.showInChats(agentId)).toBe(threadId);
});

test("an edit renames the main thread and keeps what it does not name; a grant adds only news", async () => {
  const page = await (await startPages()).openPage();
  const { agents, thread } = page;
  const { agentId, threadId } = await create(page, { memoryAccess: "read" });
  // The new name differs in letter case alone, which must not clash with the agent's own old name.
  // The URL lets the avatar config stay null.
  const edit = { name: "ADA byron", avatarUrl: "https://a.example/a.png", avatarConfig: null };
  await agents.save(profile({ id: agentId, appInstallationIds: ["b"], ...edit }));
  await until(() => revisionOf(page, agentId) === 1);
  await until(() => thread.list.threadTitle(threadId) === "ADA byron");
  expect(agents.agentById(agentId)).toMatchObject({ ...edit, memoryAccess: "read" });

  // "b" is granted already, so this call writes nothing. The next one adds "a" behind it.
  await agents.grantApps(agentId, ["b"]);
  await agents.grantApps(agentId, ["a", "b"]);
  await until(() => agents.agentById(agentId)?.appInstallationIds.join() === "b,a");
  // One edit and one effective grant make 2. A write for the repeated "b" would have made it 3.
  expect(revisionOf(page, agentId)).toBe(2);
  await expect(agents.grantApps("x", ["a"])).rejects.toThrow("Agent x is not in this space");
});

test("only a teammate can be deleted, once, and its name stays taken", async () => {
  const { openPage } = await startPages();
  const [page, other] = [await openPage(), await openPage()];
  const { agents, db } = page;
  const { deletion } = agents;
  const { agentId } = await create(page);
  // The assistant is refused as a target, so nothing is waiting for confirmation.
  deletion.request(agents.spaceAssistant?.id ?? "");
  expect(deletion.target).toBeNull();

  await until(() => other.agents.agentById(agentId) !== null);
  // Both pages now ask about the same agent, to show what becomes of the second question once the
  // first is confirmed.
  other.agents.deletion.request(agentId);
  deletion.request(agentId);
  // Fails the next `execute` once. The target must survive that, so that the second `confirm` can
  // succeed.
  vi.spyOn(db, "execute").mockRejectedValueOnce(new Error("disk full"));
  await deletion.confirm();
  expect([deletion.target?.id, deletion.error]).toEqual([agentId, "Delete failed"]);
  await deletion.confirm();
  await until(() => agents.customAgents.length === 0);
  expect(deletion.target).toBeNull();
  // The deletion arriving from the first page clears the question still open here.
  await until(() => other.agents.deletion.target === null);
  await expect(agents.showInChats(agentId)).rejects.toThrow("Agent is unavailable");

  agents.openCreate();
  // Differs from the deleted agent's name in case alone, and is still refused.
  await agents.submit(profile({ name: "ada byron" }));
  expect(agents.error).toBe("An agent with this name already exists in this space.");
  // A single space is trimmed to an empty description.
  await agents.submit(profile({ name: "Bo", description: " " }));
  expect(agents.error).toBe("Add a short description of what this agent is for.");
  expect([agents.editorOpen, agents.saving]).toEqual([true, false]);
});

test("the editor stays open and locked until the assistant has the request", async () => {
  const { agents, panes, send } = await (await startPages()).openPage();
  // Runs in the middle of the request. The stage change is ignored because saving is on, so
  // "choose" remains, and the false result makes the request fail.
  vi.spyOn(send, "submit").mockImplementationOnce(async () => {
    agents.setEditorStage("manual");
    expect(agents).toMatchObject({ editorOpen: true, saving: true, editorStage: "choose" });
    return false;
  });
  agents.openCreate();
  const draft = { description: "Checks bills", form: { ...defaultAgentForm, name: "Bill" } };
  agents.keepDraft(draft);
  agents.closeEditor();
  agents.openCreate();
  // Closing the editor keeps the draft, and opening it again brings it back.
  expect(agents.editorDraft).toEqual(draft);
  await agents.askTovane("Checks bills");
  expect(agents).toMatchObject({ editorOpen: true, saving: false, editorStage: "ai" });
  expect(agents.error).toBe("Could not send the request to Tovane");

  // The spy stood in for one call, so this request goes through. Its outer spaces must be gone
  // from the message.
  await agents.askTovane(" Checks bills ");
  expect(agents).toMatchObject({ editorOpen: false, error: null });
  agents.openCreate();
  expect(agents.editorDraft).toBeNull();
  const thread = panes.chat.tab?.content;
  // Request, description and advice are joined by blank lines, in that order.
  expect(thread && textsOf(thread)[0]).toContain("description:\n\nChecks bills\n\nChoose a clear");
});

test("an agent whose side conversation is shown is expanded", async () => {
  const { agents, create } = await (await startPages()).openPage();
  const id = agents.spaceAssistant?.id ?? "";
  expect(agents.expansion.isExpanded(id)).toBe(false);
  await create();
  // Expansion follows the shown conversation without any call on the expansion itself.
  await until(() => agents.expansion.isExpanded(id));
});
