/*
 * Checks what the card of a computer says and offers as its row changes: status, actions, the view
 * before it is ready, and the sections shown. cardOf opens a test panel, applies the given columns
 * to the row and hands back the card of the computer "c". The tests read values derived by the
 * card, change the row again with changeRow and compare, without drawing anything. The last one
 * counts how often a reader is woken.
 */
import { autorun } from "mobx";
import { expect, onTestFinished, test } from "vitest";
import type { SqlRow } from "../../../sync/engine.ts";
import { noCapabilities } from "../computer-capabilities.ts";
import { openTestPanel } from "../panel/testing.ts";
import type { ComputerCard } from "./computer-card.ts";

/**
 * Hands on what the test panel gives as well, so that a test can go on changing the same row. The
 * cast takes for granted that the panel has a card for "c".
 */
async function cardOf(columns: SqlRow, fakes: Parameters<typeof openTestPanel>[1] = {}) {
  const opened = await openTestPanel(undefined, fakes);
  opened.changeRow(columns);
  return { ...opened, card: opened.panel.card("c") as ComputerCard };
}

/**
 * The merge is shallow: a part replaces a whole group of noCapabilities. A test that changes one
 * field of a group must therefore spread the rest of it, as is done for the desktop below.
 */
const configOf = (...parts: object[]) =>
  JSON.stringify(Object.assign({}, noCapabilities, ...parts));
/**
 * The message is the same for each reason, which is why the case without credentials also expects
 * "It is full." as its detail.
 */
const unhealthy = (reason: string) =>
  configOf({ health: { status: "unhealthy", reason, checkedAt: 1, message: "It is full." } });
const online = { connection_state: "online" };

// The four values are label, detail, colour and the label of the lifecycle action. The last is
// undefined where the card offers no such action, as during an update or when a repair is needed.
// An operation under way outranks the connection: an online computer that is waking reads as
// waking.
test.each<[string, SqlRow, unknown[]]>([
  ["online", online, ["Online", "Online", "#22c55e", "Stop"]],
  [
    "online, and woken again",
    { ...online, lifecycle_operation: "waking" },
    ["Waking cloud computer...", "Waking cloud computer...", "#3b82f6", "Waking..."],
  ],
  [
    "updating",
    { ...online, update_state: '{"phase":"downloading"}' },
    ["Updating…", "Updating…", "#3b82f6", undefined],
  ],
  [
    "being repaired",
    { lifecycle_operation: "repairing" },
    ["Repairing...", "Repairing...", "#6b7280", "Wake"],
  ],
  [
    "full",
    { ...online, config: unhealthy("low_disk") },
    ["Disk space low", "It is full.", "#f59e0b", "Stop"],
  ],
  [
    "without credentials",
    { ...online, config: unhealthy("auth_failed") },
    ["Authentication failed", "It is full.", "#f59e0b", "Refresh credentials"],
  ],
  [
    "not to be woken",
    { lifecycle_operation_error: "No room" },
    ["Wake failed", "No room", "#6b7280", "Wake"],
  ],
  [
    "in need of a repair",
    { lifecycle_operation_error: "daemon_repair_required" },
    ["Needs repair", expect.stringContaining("Run repair"), "#6b7280", undefined],
  ],
])("tells of a cloud computer that is %s", async (_case, columns, expected) => {
  const { card } = await cardOf(columns);
  const { statusLabel, statusDetail, statusColor, lifecycleAction } = card;
  expect([statusLabel, statusDetail, statusColor, lifecycleAction?.label]).toEqual(expected);
});

// The labels are compared in order. The full computer that needs a repair has no Wake, since that
// need suppresses the lifecycle action, and its repair entry is called "Clean up disk". One that
// is not provisioned or is unlinked keeps only its removal, whose label depends on whether it is a
// device.
test.each<[string, SqlRow, string[]]>([
  ["an online one", online, ["Stop", "Repair computer", "Copy ID", "Rename", "Delete"]],
  ["a device", { type: "device" }, ["Repair computer", "Copy ID", "Rename", "Remove from space"]],
  [
    "a full one that needs a repair",
    { config: unhealthy("low_disk"), lifecycle_operation_error: "daemon_repair_required" },
    ["Clean up disk", "Copy ID", "Rename", "Delete"],
  ],
  ["one that is not there yet", { provider_phase: "preparing" }, ["Delete"]],
  ["a device that never came", { type: "device", provider_phase: "failed" }, ["Remove from space"]],
  ["an unlinked one", { lifecycle_operation: "unlinked" }, ["Remove"]],
])("offers for %s what helps", async (_case, columns, labels) => {
  const { card } = await cardOf(columns);
  expect(card.cardMenuActions.map(({ label }) => label)).toEqual(labels);
});

test("a computer that is being added shows the command for it while its token is one", async () => {
  const { card, changeRow } = await cardOf({
    provider_phase: "preparing",
    provider_message: "Soon",
  });
  // The token counts only as a whole: the same payload without expiresAt, tried further down,
  // gives null again, and the view stays "provisioning".
  const payload = { kind: "install_token", token: "t", expiresAt: 5 };
  expect(card.gateView).toEqual({ kind: "provisioning", message: "Soon", payload: null });
  changeRow({ provider_payload: JSON.stringify(payload) });
  expect(card.gateView).toMatchObject({ payload });
  changeRow({ provider_payload: '{"kind":"install_token","token":"t"}' });
  expect(card.gateView).toMatchObject({ payload: null });
  changeRow({ provider_phase: "ready", lifecycle_operation: "unlinked", linking_token: "x" });
  // The phase alone opens the gate: an unlinked computer is "ready" here, and only its description
  // tells that a link is pending.
  expect(card.gateView).toEqual({ kind: "ready" });
  expect(card.description).toBe("Pending link");
});

test("shows what runs on a computer only where it can be reached", async () => {
  const terminals = { show: true, canCreate: true };
  const desktop = { ...noCapabilities.desktop, available: true };
  // Kept in a variable because the test later changes the id in place, to make the same card that
  // of this device.
  const computer = { deviceComputerId: null as string | null, localControlAvailable: true };
  const { card, changeRow } = await cardOf(
    { ...online, config: configOf({ terminals, desktop }) },
    { computer },
  );
  const shown = () =>
    (["terminals", "desktop", "browsers", "browsersAny", "setup"] as const).filter((section) =>
      card.showSection(section),
    );
  // "browsers" and "setup" are asked for but never expected, while "browsersAny" stays through
  // each change, even offline.
  expect(shown()).toEqual(["terminals", "desktop", "browsersAny"]);
  changeRow({ update_state: '{"phase":"downloading"}' });
  expect(shown()).toEqual(["terminals", "desktop", "browsersAny"]);
  changeRow({ connection_state: "offline" });
  expect(shown()).toEqual(["browsersAny"]);
  // With the computer out of reach no activity section is left, and the browsers shrink to a
  // placeholder row.
  expect([card.hasActivitySections, card.browserStateRow?.kind]).toEqual([false, "placeholder"]);
  computer.deviceComputerId = "c";
  // The row still says offline. That the computer is now this device, with local control
  // available, is enough to bring its terminals and desktop back.
  expect(shown()).toEqual(["terminals", "desktop", "browsersAny"]);
});

test("a sign of life in the row wakes no view of the card", async () => {
  const { card, changeRow } = await cardOf({ ...online, os_username: "ada" });
  let draws = 0;
  const stop = autorun(() => {
    draws++;
    // Reading is all that matters: it makes the autorun depend on each value, and the results are
    // thrown away.
    void [card.statusDetail, card.statusColor, card.cardMenuActions, card.gateView, card.config];
    void [card.setupRows, card.hasActivitySections, card.description, card.subtitleDetail];
    void [card.terminal.treeRows, card.desktop.treeRows, card.apps.rows()];
  });
  onTestFinished(stop);
  // The rows of what runs there are asked for with the first reading.
  await Promise.resolve();
  // Forgets the first run and those caused by rows asked for meanwhile, so that only the changes
  // below are counted.
  draws = 0;
  changeRow({ updated_at: 2 });
  expect(draws).toBe(0);
  changeRow({ updated_at: 3, connection_state: "offline" });
  // Several of the values read depend on the connection, yet one change of the row draws once.
  // This also proves that the autorun was still listening when the count stayed at zero.
  expect(draws).toBe(1);
});
