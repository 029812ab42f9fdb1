/*
 * Drives the prompt with prepared answers of the computer and checks its texts and buttons after
 * failed tries, and that success closes it.
 */
import { expect, test, vi } from "vitest";
import { openTestPanel } from "./testing.ts";

const body = "Tovane can restore files if the AI breaks something.";
const denied = { state: "failed", needsLocalApproval: false, failure: "approval-denied" };

/**
 * Each call to the computer takes the next of `answers`; an `Error` among them is thrown, anything
 * else is returned.
 */
async function openPrompt(answers: unknown[]) {
  const deviceRpc = vi.fn(async () => {
    const answer = answers.shift();
    if (answer instanceof Error) throw answer;
    return answer;
  });
  const computer = { deviceRpc: deviceRpc as never, currentDeviceComputer: null };
  const { panel, toasts } = await openTestPanel(undefined, { computer });
  const prompt = panel.fileTracking;
  prompt.openPrompt("c");
  return { deviceRpc, panel, prompt, toasts };
}

// `buttons` lists the primary, cancel and secondary label in that order. Null stands for a cancel
// button that is hidden, undefined for a secondary one that is not offered. Where no retry can
// help, the primary button itself becomes "Close".
test.each([
  {
    answer: denied,
    reason: " The approval was denied. Allow Tovane in system settings, then try again.",
    buttons: ["Turn on", "Close", "Open Full Disk Access"],
  },
  {
    answer: { state: "unavailable", needsLocalApproval: false },
    reason: "",
    buttons: ["Close", null, undefined],
  },
  {
    answer: new Error(""),
    reason: " This computer didn't answer.",
    buttons: ["Turn on", "Close", undefined],
  },
])("stays open and offers $buttons after $answer", async ({ answer, reason, buttons }) => {
  const { prompt } = await openPrompt([answer]);
  expect([prompt.promptDescription, prompt.promptCancelLabel]).toEqual([body, "Not now"]);
  await prompt.confirmPrompt();
  expect(prompt.promptDescription).toBe(body + reason);
  const cancel = prompt.showPromptCancel ? prompt.promptCancelLabel : null;
  expect([prompt.promptPrimaryLabel, cancel, prompt.promptSecondaryLabel]).toEqual(buttons);
  // Opening the question anew forgets the failed try, and with it the reason.
  prompt.openPrompt("c");
  expect(prompt.promptDescription).toBe(body);
});

test("asks once for two clicks, and goes when tracking is on", async () => {
  const { deviceRpc, prompt, toasts } = await openPrompt([
    { state: "enabled", needsLocalApproval: false },
  ]);
  // The second call starts before the first has its answer, and must return without sending.
  await Promise.all([prompt.confirmPrompt(), prompt.confirmPrompt()]);
  expect(deviceRpc).toHaveBeenCalledExactlyOnceWith("c", "checkpoints.enable", {}, 180_000);
  expect([prompt.isPromptOpen, toasts]).toEqual([false, ["success: File tracking is on"]]);
});
