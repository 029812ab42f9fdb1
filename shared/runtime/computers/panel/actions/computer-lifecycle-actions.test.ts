/*
 * Runs the lifecycle actions and the card menu on a test panel, and checks what the user is told,
 * what is requested or written, and how the computer stands afterwards. openTestPanel() takes the
 * service's answer and replacements for parts of the runtime, and hands back the panel with the
 * toasts and requests it has gathered. changeRow() sets the computer's row before a test reads the
 * menu or runs an action.
 */
import { expect, test, vi } from "vitest";
import type { SqlRow } from "../../../../sync/engine.ts";
import { replaceMembers } from "../../../testing.ts";
import { cardMenuAction } from "../card-menu.ts";
import { openTestPanel } from "../testing.ts";

const refuse = () => {
  throw new Error("No room");
};

const linked = { type: "device", provider_phase: "ready" };
const online = { connection_state: "online", updated_at: Date.now() };

test("a computer that can't be woken stands as before, and the reason is told", async () => {
  const { panel, runtime, toasts, changeRow } = await openTestPanel(refuse);
  changeRow({ lifecycle_operation: "stopped" });
  const [card] = panel.cards;
  if (!card) throw new Error("There is no card.");
  const shown = [card.listed.displayState];
  const menuAction = cardMenuAction(card, "wake");
  // Not awaited yet: the next line has to read the state while the request is under way, or
  // "waking" would never be seen.
  const waking = "run" in menuAction && menuAction.run();
  shown.push(card.listed.displayState);
  await waking;
  shown.push(card.listed.displayState);
  expect(shown).toEqual(["stopped", "waking", "stopped"]);
  expect(toasts).toEqual(["error: Couldn't wake Blue: No room", "error: Failed to wake"]);
  runtime.instant.clear();
});

test.each<{ kind: string; row: SqlRow; warns: string[] }>([
  { kind: "a cloud computer", row: {}, warns: ["repair", "remove", "stop"] },
  { kind: "a device", row: { type: "device" }, warns: [] },
  { kind: "a linked machine", row: { ...linked, ...online }, warns: ["remove"] },
  { kind: "a linked machine that is offline", row: linked, warns: ["repair", "remove"] },
])("who ends $kind is told which shells end with it", async ({ row, warns }) => {
  const { panel, runtime, changeRow } = await openTestPanel();
  changeRow(row);
  const rows = [
    { id: "a", computer_id: "c", shell: "bash", cwd: "/srv" },
    { id: "b", computer_id: "c", shell: "zsh", cwd: null },
    { id: "d", computer_id: "other", shell: "sh", cwd: null },
  ];
  replaceMembers(runtime.computerSettings, { terminalSessions: rows as never });
  const [card] = panel.cards;
  // Only its user can stop a device.
  const questions = ["repair", "remove", ...(row.type ? [] : ["stop"])];
  const warning = questions.filter((id) => {
    const question = card && cardMenuAction(card, id);
    const message = question?.kind === "confirm" ? question.copy.message : "";
    // The full stop after "zsh" matters: a list that went on with the other computer's "sh" would
    // not match.
    return message.includes("terminals: bash in /srv, zsh.");
  });
  expect(warning).toEqual(warns);
});

test("who deletes a cloud computer is told what lies there, and what of it nowhere else", async () => {
  // "Shop" has work that lies nowhere else, "website" has none and is named without brackets, and
  // "Other" is on computer "d".
  const rows = [
    { id: "1", name: "Shop", checkout_computer_id: "c", uncommitted_count: 1, commits_ahead: 2 },
    { id: "2", name: "website", checkout_computer_id: "c", uncommitted_count: 0 },
    { id: "3", name: "Other", checkout_computer_id: "d", uncommitted_count: 3 },
  ];
  const drive = { data: { activeRawRows: rows } as never };
  const { panel, changeRow } = await openTestPanel(undefined, { drive });
  // A function, so that the second call reads the message anew after changeRow().
  const question = () => {
    const asked = panel.cards[0] && cardMenuAction(panel.cards[0], "remove");
    return asked?.kind === "confirm" ? asked.copy.message : "";
  };
  const open = "1 uncommitted change, 2 commits that are not pushed";
  expect(question()).toContain(`It holds Shop (${open}), website. What`);
  changeRow({ type: "device" });
  expect(question()).not.toContain("Shop");
});

test.each([
  { answer: () => ({ computerId: "new" }), told: "Cloud computer created" },
  { answer: refuse, told: "Failed to create computer: No room" },
])("what came of a creation stays told alone: $told", async ({ answer, told }) => {
  const { panel, runtime } = await openTestPanel(answer);
  runtime.toast.setRenderer(null);
  await panel.actions.lifecycle.confirmCreateComputer();
  // Exactly one message may be left, so a notice that the creation is under way must not outlast
  // its outcome.
  expect(runtime.toast.messages.map(({ message }) => message)).toEqual([told]);
});

test("two quick repairs are one, and its failure stays with the computer", async () => {
  const { panel, requests, runtime, toasts } = await openTestPanel(refuse);
  const { lifecycle } = panel.actions;
  // Both calls are made before either is awaited, so the second meets a repair that is still
  // running. One request and one pair of toasts must come of the two.
  await Promise.all([lifecycle.repairComputer("c"), lifecycle.repairComputer("c")]);
  expect(requests).toEqual(["POST /spaces/home/computers/c/repair"]);
  expect(toasts).toEqual(["info: Repairing Blue…", "error: Couldn't repair Blue"]);
  // The toast leaves out the reason here, so the record has to keep it, while the operation goes
  // back to "idle".
  expect(panel.recordOf("c").setupError).toBe("No room");
  expect(runtime.computerSettings.newest("c", "lifecycle_operation")).toBe("idle");
  runtime.instant.clear();
});

// The current space is "home". Leaving it with one space left enters that one, with two the user
// is asked, and with none a notice is shown. Leaving "lab" while in "home" moves nobody.
test.each([
  {
    left: "home",
    others: [],
    unsent: 1,
    goesOn: "info: This computer leaves the space as soon as it is back online.",
  },
  { left: "home", others: ["lab"], goesOn: "enters lab" },
  { left: "home", others: ["lab", "shop"], goesOn: "asks" },
  { left: "lab", others: ["home"], goesOn: undefined },
])(
  "a device that leaves $left and has $others left $goesOn",
  async ({ left, others, goesOn, unsent = 0 }) => {
    // The replaced functions note their calls here, so that one comparison covers moves, questions
    // and toasts.
    const steps: string[] = [];
    const computerSpaces = [left, ...others].map((id) => ({ id }) as never);
    const { panel, runtime, toasts } = await openTestPanel(undefined, {
      accountGate: { show: () => void steps.push("asks") },
      computer: { computerSpaces, currentDeviceComputer: null, deviceComputerId: "c" },
      session: {
        sendWaitingWork: async () => ({ messages: 0, changes: unsent }),
      },
      space: {
        currentSpaceId: "home",
        setCurrentSpace: async (id) => void steps.push(`enters ${id}`),
      },
    });
    await panel.actions.lifecycle.leaveComputerSpace("c", left);
    // The membership is deleted once in each case, also when a change is still unsent.
    expect(runtime.db.delete).toHaveBeenCalledOnce();
    // An undefined goesOn stands for silence: no step and no toast.
    expect([...steps, ...toasts]).toEqual(goesOn ? [goesOn] : []);
  },
);

test("a name of blanks changes nothing", async () => {
  const { panel, runtime } = await openTestPanel();
  const rename = (label: string) => panel.actions.lifecycle.renameComputer("c", label);
  expect([await rename("  "), await rename(" Green ")]).toEqual([false, true]);
  // Two calls but a single update: the blank name was turned away before any write, and " Green "
  // was stored trimmed.
  expect(vi.mocked(runtime.db.update).mock.calls).toEqual([
    [
      "computer_space_memberships",
      { label: "Green" },
      "computer_id = ? AND space_id = ?",
      ["c", "home"],
    ],
  ]);
});
