/*
 * Drives the plan chip through a conversation from a test helper. A scripted turn writes a plan
 * file and sets it as the plan; each test then runs or unlinks that plan and looks at the draft,
 * the messages or the chip.
 */
import { expect, test } from "vitest";
import { startConversation } from "../../../../../../tests/helpers/thread-device.ts";

/**
 * With null as content the step that writes the file is left out, while the plan step still names
 * its path: the plan then points to a missing file.
 */
async function withPlan(content: string | null) {
  const { openDevice, workUntil } = await startConversation();
  const device = await openDevice();
  const thread = await device.open();
  const row = { containerDriveItemId: "main", filePath: "work.plan.md", content };
  const steps = [
    ...(content ? [{ tool: "fs", input: { action: "write", path: row.filePath, content } }] : []),
    { tool: "plan", input: { action: "set" }, result: { row } },
  ];
  await thread.startTurn({ text: `/play ${JSON.stringify(steps)}` });
  const { plan, turnStatus } = thread.display;
  // Waits for the end of the turn too, so that each test starts from a settled conversation.
  await workUntil(() => plan.chipVisible && !turnStatus.isGenerating);
  return { thread, plan, workUntil };
}

test("a plan that is begun is proposed once, in front of the draft, and not sent", async () => {
  const { thread, plan } = await withPlan("# Tidy up\n- [x] a\n- [ ] b\n- [ ] c");
  expect(plan).toMatchObject({
    chipHint: "Plan · Tidy up",
    todoProgress: { checked: 1, total: 3 },
  });
  thread.composer.input.setText("And hurry.");
  plan.runPlan();
  // The second call must add nothing. The pattern below is anchored at both ends and allows one
  // line before the draft, so a repeated proposal would fail it.
  plan.runPlan();
  expect(thread.composer.input.text).toMatch(
    /^Continue working on the plan in \[work[^\n]+\n\nAnd hurry\.$/,
  );
  // These two are from the turn in withPlan, so runPlan has sent nothing.
  expect(thread.view.messages).toHaveLength(2);
});

test("a fresh plan starts a turn", async () => {
  // No box is ticked, so the plan counts as fresh and is sent at once; its message is the third,
  // at index 2.
  const { thread, plan, workUntil } = await withPlan("- [ ] a");
  plan.runPlan();
  await workUntil(() => thread.operations.requiredAction);
  expect(thread.view.messages[2]?.config?.prompt).toMatch(
    /^Implement the plan in .*\/ref\/file\/main\/work/,
  );
});

test("a plan without its file can only be unlinked", async () => {
  const { plan, workUntil } = await withPlan(null);
  expect(plan).toMatchObject({ chipTitle: "Plan file missing", controlMode: "none" });
  plan.unsetPlan();
  await workUntil(() => !plan.chipVisible);
  expect(plan.file).toBeNull();
});
