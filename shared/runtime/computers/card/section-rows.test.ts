/*
 * Runs the desktop, terminal and app rows of a card against a test panel whose row sources are
 * replaced by plain arrays. Each test builds its card through cardWith, choosing what runs there,
 * the columns of the computer's row and whether it is the current device. The tests then compare
 * the rows as short tuples, and watch the mocks, toasts and requests for what an action led to.
 */
import { runInAction } from "mobx";
import { expect, test, vi } from "vitest";
import type { SqlRow } from "../../../sync/engine.ts";
import { replaceMembers } from "../../testing.ts";
import { noCapabilities } from "../computer-capabilities.ts";
import { openTestPanel } from "../panel/testing.ts";
import type { ComputerCard } from "./computer-card.ts";
import type { DesktopSession } from "./desktop-rows.ts";

/**
 * The config is JSON text, as in a column of the row; the card parses it to learn whether sessions
 * can be made.
 */
const withDesktop = (canCreate: boolean) => {
  const workspace = { virtual: canCreate, create: canCreate };
  const desktop = { ...noCapabilities.desktop, available: true, workspace };
  return { connection_state: "online", config: JSON.stringify({ desktop }) };
};
const screen = { id: "s1", username: "ada", display: ":1", resolution: "800x600", can_view: 1 };

/** The card of a computer on which all this runs, in the desktop program. */
async function cardWith(
  runs: { screens?: object[]; terminals?: object[]; previews?: object[] },
  columns: SqlRow = withDesktop(true),
  deviceComputerId: string | null = null,
) {
  // Stands at the end of the path that opens a tab, so a call to it proves that a tab was asked
  // for.
  const openResource = vi.fn();
  // The promise never settles, so a request stays in flight for the whole test and "Creating
  // session…" can be seen.
  const opened = await openTestPanel(() => new Promise(() => {}), {
    computer: { deviceComputerId },
    panes: { navigation: { openResource } as never },
  });
  const { changeRow, panel, runtime } = opened;
  changeRow(columns);
  // Without this, inDesktopProgram would offer the download instead of opening tabs and terminals.
  replaceMembers(runtime, { canControlLocalComputer: true });
  // The three sources ignore the computer id they are asked for and return the given rows.
  replaceMembers(panel.rows.liveSessionsByComputer, { of: () => runs.screens ?? [] });
  replaceMembers(panel.rows.terminalsByComputer, { of: () => runs.terminals ?? [] });
  replaceMembers(panel.rows.appComponentsByComputer, { of: () => runs.previews ?? [] });
  return { ...opened, openResource, card: panel.card("c") as ComputerCard };
}

test("a live session is opened elsewhere, and only ended on the computer that it shows", async () => {
  // With no username the subtitle starts at the display, and can_view 0 takes away "open".
  const blind = { ...screen, id: "s2", label: "Build", username: null, can_view: 0 };
  const there = await cardWith({ screens: [screen, blind] });
  const { desktop } = there.card;
  const told = desktop.treeRows.map(({ label, sublabel, actions }) => [
    label,
    sublabel,
    actions.map(({ id }) => id),
  ]);
  expect(told).toEqual([
    ["Live session", "ada · :1 (800x600)", ["open", "end-session"]],
    ["Build", ":1 (800x600)", ["end-session"]],
    ["New session", undefined, []],
  ]);
  // The session has no protocol, so the tab falls back to "iframe".
  desktop.open(desktop.sessions[0] as DesktopSession);
  const tab = { type: "desktop", computerId: "c", sessionId: "s1", protocol: "iframe" };
  expect(there.openResource).toHaveBeenCalledWith({ config: expect.objectContaining(tab) });

  // The device id equals the card's id "c", which makes this the current device.
  const here = await cardWith({ screens: [screen] }, withDesktop(true), "c");
  expect(here.card.desktop.treeRows[0]?.actions.map(({ id }) => id)).toEqual(["end-session"]);
  here.card.desktop.open(here.card.desktop.sessions[0] as DesktopSession);
  expect(here.openResource).not.toHaveBeenCalled();
  expect(here.toasts).toEqual(["error: You can't view this computer's live session from itself."]);
});

test("one session is made at a time, and where none can be made the empty list says so", async () => {
  // On the current device the session is requested directly, not by a tab, so the request can be
  // counted.
  const { card, openResource, panel, requests } = await cardWith({}, withDesktop(true), "c");
  // Neither call is awaited, as the promise would not settle. The first marks the creation as in
  // flight before it yields, so the second returns early.
  void card.desktop.createAndOpen();
  void card.desktop.createAndOpen();
  expect(card.desktop.treeRows).toMatchObject([
    { label: "Creating session…", loading: true },
    { label: "New session", disabled: true },
  ]);
  expect(requests).toEqual(["POST /spaces/home/computers/c/live-sessions"]);
  expect(openResource).not.toHaveBeenCalled();
  panel.close();

  // No session and no right to make one leaves just the placeholder row.
  const bare = await cardWith({}, withDesktop(false));
  expect(bare.card.desktop.treeRows).toMatchObject([
    { label: "No active sessions", disabled: true },
  ]);
});

test("this device knows its terminals sooner than their rows come", async () => {
  // An empty shell is labelled "Terminal"; the last row has no sublabel at all, hence undefined
  // and not null.
  const terminals = [{ id: "t1", shell: "", cwd: null }];
  const { card, runtime } = await cardWith({ terminals }, {}, "c");
  const listed = () => card.terminal.treeRows.map(({ label, sublabel }) => [label, sublabel]);
  expect(listed()).toEqual([
    ["Terminal", null],
    ["New terminal", undefined],
  ]);
  const live = [{ id: "t2", name: "zsh", cwd: "/home" }];
  // The snapshot replaces the stored rows rather than joining them: t1 is gone once t2 is told.
  runtime.currentDeviceState.applySnapshot({ sequence: 1, generatedAt: 1, terminals: live });
  expect(listed()).toEqual([
    ["zsh", "/home"],
    ["New terminal", undefined],
  ]);
});

test("a browser, which has no terminals, offers the program that has", async () => {
  const { card, runtime } = await cardWith({});
  const openDownloadApp = vi.fn();
  replaceMembers(runtime, { canControlLocalComputer: false, openDownloadApp });
  // Both creating and opening must go through the same check, so two offers are expected.
  card.terminal.create();
  card.terminal.open({ id: "t1", shell: null, cwd: null });
  expect(openDownloadApp).toHaveBeenCalledTimes(2);
});

test("lists the parts of each app that is wanted and runs, unless the app is collapsed", async () => {
  // By default a part is wanted, as its desired state is "running"; each test row varies what is
  // observed.
  const part = (id: string, appId: string, observed_state: string, more: SqlRow = {}) => ({
    id,
    drive_item_id: appId,
    app_name: appId,
    component_name: id,
    component_type: "ui",
    desired_state: "running",
    observed_state,
    updated_at: 1,
    ...more,
  });
  // "cron" is wanted but observed as stopped, so it is not listed. "site" has an empty component
  // name and is shown by its type, "ui".
  const previews = [
    part("web", "Shop", "running"),
    part("site", "Blog", "starting", { component_name: "" }),
    part("worker", "Shop", "installing"),
    part("cron", "Shop", "stopped"),
  ];
  const { card, runtime } = await cardWith({ previews });
  // Each digit is one level of the tree, after the false passed in for the level above. In the
  // results 1 marks the last of its siblings: "Blog" is the last app, "worker" the last part of
  // "Shop".
  const listed = () =>
    card.apps
      .rows([false])
      .map(({ label, detail, lineLevels }) => [label, detail, lineLevels.map(Number).join("")]);
  expect(listed()).toEqual([
    ["Shop", null, "00"],
    ["web", "Running", "000"],
    ["worker", "Installing…", "001"],
    ["Blog", null, "01"],
    ["ui", "Starting…", "011"],
  ]);
  card.apps.toggleExpanded("Shop");
  // The event is newer than the row (2 against 1), so its desired state wins and "Blog" leaves the
  // list.
  runInAction(() => {
    const changes = { desired_state: "stopped" };
    runtime.instant.handleEvent({ table: "app_runtimes", id: "site", changes, updatedAt: 2 });
  });
  // "Shop" is collapsed to its heading and is now the last app, so its level turns from 0 to 1.
  expect(listed()).toEqual([["Shop", null, "01"]]);
  runtime.instant.clear();
});
