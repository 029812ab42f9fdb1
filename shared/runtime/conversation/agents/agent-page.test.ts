/*
 * Tries the page of an agent on a running runtime with its database: settings saved at once,
 * access lists, refused forms, and changes made elsewhere. Each test makes its own agent with
 * `openAda`. Writes reach the stores with a delay, so the tests wait with `until` before they
 * compare what is stored.
 */
import { expect, test, vi } from "vitest";
import { until } from "#platform/sync-engine/testing.ts";
import { startPages } from "../../../../tests/helpers/thread-device.ts";
import { noneOfThem } from "../../../types/agent-access.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { agentFormToProfile, defaultAgentForm } from "./agent-form.ts";
import { AgentPage } from "./agent-page.ts";
import { editAgent } from "./agent-writes.ts";

/**
 * Waits until the agent is known, as the page finds it by id. Each `open` makes a further page for
 * the same agent, and `stored` reads it anew at each call.
 */
async function openAda(runtime: AppRuntime) {
  const { agents } = runtime;
  const profile = agentFormToProfile({ ...defaultAgentForm, name: "Ada", description: "Counts" });
  const { agentId } = await agents.save({ ...profile, enabled: false });
  await until(() => agents.agentById(agentId) !== null);
  const open = () => {
    const page = new AgentPage(runtime, agentId);
    page.init();
    return page;
  };
  return { open, page: open(), stored: () => agents.agentById(agentId) };
}

test("what is chosen at once is saved without the typed name, and quick clicks undo nothing", async () => {
  const { page, stored } = await openAda(await (await startPages()).openPage());
  page.setField("name", "Ada Byron");
  // All begin at once, but the page writes them in turn. Giving a skill takes its id out and puts
  // it last, so the list goes from "a" to "a,b" to "b,a".
  await Promise.all([
    page.setModel("m"),
    page.setAccess("skills", "a", true),
    page.setAccess("skills", "b", true),
    page.setAccess("skills", "a", true),
    page.setAccess("computers", "c", true),
    page.setAccess("computers", "c", false),
  ]);
  await until(() => stored()?.skillIds.join() === "b,a");
  // Taking away the only computer stores `noneOfThem`, since an empty list would give the agent
  // all of them.
  expect(stored()).toMatchObject({
    name: "Ada",
    modelId: "m",
    computerIds: [noneOfThem],
    enabled: false,
  });
  expect([page.values?.name, page.isDirty]).toEqual(["Ada Byron", true]);
});

test("one setting is saved beside a text that is still missing, and changes nothing else", async () => {
  const runtime = await (await startPages()).openPage();
  const { page, stored } = await openAda(runtime);
  const { db } = runtime;
  // Without a description `save` would do nothing, but `setAccess` does not ask `canSave`.
  await db.execute("UPDATE agents SET description = '' WHERE id = ?", [page.agentId]);
  const mainThread = "agent_id = ? AND is_main = 1";
  // A model of the thread's own shows whether saving an access list touches it.
  await db.execute(`UPDATE threads SET model_id = 'own' WHERE ${mainThread}`, [page.agentId]);
  await page.setAccess("computers", "c", true);
  await until(() => stored()?.computerIds.join() === "c");
  const query = `SELECT model_id FROM threads WHERE ${mainThread}`;
  expect([page.error, await db.getAll(query, [page.agentId])]).toEqual([
    null,
    [{ model_id: "own" }],
  ]);
});

test("an agent has all skills until one is chosen, none once that is taken away, and all when it is deleted", async () => {
  const runtime = await (await startPages()).openPage();
  const { page } = await openAda(runtime);
  const { db, space } = runtime;
  const given = () => page.enabledAccess("skills").map(({ label }) => label);
  const choices = () => page.accessChoices("skills");
  // Flips the option with this label, as a click would, and waits for the labels that the agent
  // then has.
  const choose = async (label: string, ...expected: string[]) => {
    const { added, available } = choices();
    const option = [...added, ...available].find((option) => option.label === label);
    await page.setAccess("skills", option?.id ?? "", !given().includes(label));
    await until(() => given().join() === expected.join());
  };
  // While the space has no skills, the dialog does not even offer "All".
  expect([given(), choices()]).toEqual([["All"], { added: [], available: [] }]);
  const [tea, cake] = [crypto.randomUUID(), crypto.randomUUID()];
  const row = { space_id: space.currentSpaceId, enabled: 1 };
  await db.insert("skills", { ...row, id: tea, name: "Tea" });
  await db.insert("skills", { ...row, id: cake, name: "Cake" });
  await until(() => choices().available.length === 2);
  await choose("Tea", "Tea");
  // The last skill goes, so `noneOfThem` is stored and the agent has none.
  await choose("Tea");
  await choose("Cake", "Cake");
  await choose("All", "All");
  await choose("Tea", "Tea");
  // Only the id of the deleted skill is left in the list. Unknown ids don't count, so the agent
  // has all again.
  await db.softDelete("skills", "id = ?", [tea]);
  await until(() => given().join() === "All");
  await choose("Cake", "Cake");
  // The deleted one is still in the list.
  await choose("Cake");
});

test("a refused form keeps its texts, also for the next page", async () => {
  const { open, page, stored } = await openAda(await (await startPages()).openPage());
  page.setField("description", " ");
  expect(page.canSave).toBe(false);
  page.setField("description", "Counts more");
  // The form is complete, so this name is refused only by the write, and the reason lands in
  // `error`.
  page.setField("name", "tovane");
  await page.save();
  expect(page.error).toBe("An agent with this name already exists in this space.");
  page.close();

  // Closing has left the edits among the drafts, where the next page finds them and opens for
  // editing.
  const next = open();
  expect(next.values).toMatchObject({ name: "tovane", description: "Counts more" });
  expect(next.isEditing).toBe(true);
  next.setField("name", "Bo");
  await next.save();
  await until(() => stored()?.name === "Bo");
  expect([next.isDirty, next.isEditing, next.error]).toEqual([false, false, null]);
  // A successful save also removes the draft, so a further page starts unchanged.
  expect(open().isDirty).toBe(false);
});

test("what others save meanwhile is joined with the form, or asked about", async () => {
  const runtime = await (await startPages()).openPage();
  const { page, stored } = await openAda(runtime);
  // Counts the questions. Until an answer is set below, the runtime's own `choose` runs.
  const choose = vi.spyOn(runtime, "choose");
  const saveElsewhere = async (instructions: string) => {
    // Writes past the page, as another device would, so the form learns of it only from the stored
    // agent.
    await editAgent(runtime, page.agentId, () => ({ instructions }));
    await until(() => stored()?.instructions === instructions);
  };
  await saveElsewhere("Count\nWait\nTell");
  page.setField("instructions", "Count twice\nWait\nTell");
  // The two sides have changed different lines since typing began, so both changes are joined
  // without a question.
  await saveElsewhere("Count\nWait\nTell Ben");
  await page.save();
  await until(() => stored()?.instructions === "Count twice\nWait\nTell Ben");
  expect([choose.mock.calls.length, page.isDirty]).toEqual([0, false]);

  // Now both replace the whole text, which can't be joined. The first save gets no agreement: the
  // other text stays stored, and the form keeps its own.
  page.setField("instructions", "Sing");
  await saveElsewhere("Dance");
  await page.save();
  expect([stored()?.instructions, page.values?.instructions]).toEqual(["Dance", "Sing"]);
  // This answer puts both texts into the form and saves nothing yet. The lines are sorted below
  // because their order does not matter here.
  choose.mockResolvedValueOnce("secondary");
  await page.save();
  expect(page.values?.instructions.split("\n").sort()).toEqual(["Dance", "Sing"]);
  // The form has now taken the stored text into account, so this save asks nothing more, and the
  // count stays at two.
  await page.save();
  await until(() => stored()?.instructions.includes("Sing") === true);
  expect(choose).toHaveBeenCalledTimes(2);
});
