// @vitest-environment happy-dom
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import type { TabConfig } from "#shared/types/tab-config.ts";
import type { WindowSnapshot } from "#shared/types/windows.ts";
import { followProgramEnd } from "../start/program-end.ts";
import { servingShell, settle } from "../testing.ts";

const panesWith = (type: string): WindowSnapshot["paneState"] => ({
  activePaneId: "work",
  chat: { threadId: null },
  work: { visible: true, activeTabId: "t", tabIds: ["t"], tabs: [{ type } as TabConfig] },
});

function newMachine(): string {
  const machine = mkdtempSync(join(tmpdir(), "closed-"));
  onTestFinished(() => rmSync(machine, { recursive: true }));
  return machine;
}

async function start(machine = newMachine()) {
  const serving = servingShell();
  const { host, shell } = serving;
  host.app.setUserDataPath(machine);
  followProgramEnd(shell);
  const accounts = shell.getAccountsRegistry();
  for (const id of ["anna", "ben", "cleo"]) accounts.add({ id, email: id, addedAt: 1 }, "token");
  shell.windowSessions.openSavedWindows();
  await settle();
  const first = serving.bridgeOf(shell.registry.windows.get("first")?.window.page as never);
  const open = async (type = "file", members: Partial<WindowSnapshot> = {}) => {
    const opened = await serving.openWindow();
    const place = { windowId: opened.id, capturedAt: 1, userId: "anna", spaceId: "home" };
    const snapshot = { ...place, paneState: panesWith(type), ...members };
    opened.tovane.window.notifySnapshot(snapshot);
    return { ...opened, snapshot };
  };
  const close = async (...options: Parameters<typeof open>) => {
    const opened = await open(...options);
    opened.window.close();
    return opened;
  };
  const closed = () => first.tovane.window.getRecentlyClosed();
  return { ...serving, machine, first, open, close, closed };
}

test("a closed window opens again under its id, with its user and its space, and only once", async () => {
  const { shell, first, close, closed, bridgeOf } = await start();
  const [onClosed, onConsumed] = [vi.fn(), vi.fn()];
  first.tovane.window.onClosed(onClosed);
  first.tovane.window.onClosedConsumed(onConsumed);
  await close("vault");
  const { id, snapshot } = await close();
  const [entry, older] = await closed();
  expect(entry).toMatchObject({ kind: "window", windowSnapshot: snapshot });
  expect(entry?.sessionId).toMatch(/^window:\d+:[0-9a-z]{6}$/);
  expect(onClosed.mock.calls).toEqual([[older], [entry]]);

  const { sessionId } = entry as { sessionId: string };
  const asked = [sessionId, sessionId].map((each) => first.tovane.window.restoreClosed(each));
  expect(await Promise.all(asked)).toEqual([entry, null]);
  expect(onConsumed.mock.calls).toEqual([[{ sessionId }]]);
  expect(await closed()).toEqual([older]);
  await settle();
  const [, again, ...more] = shell.registry.getAll();
  expect([again?.id, more]).toEqual([id, []]);
  const { window, accounts } = bridgeOf(again?.window.page as never).tovane;
  expect(window.initialSpaceId).toBe("home");
  expect(await accounts.getUserForWindow()).toBe("anna");

  // Its page has not told anything yet.
  again?.window.close();
  expect(await closed()).toMatchObject([{ windowSnapshot: snapshot }, older]);
});

test("the next start knows the closed windows, and keeps what they have stored", async () => {
  const before = await start();
  const early = await before.close();
  const { id } = await before.open();
  before.host.app.quit();

  const { first, shell, closed, machine } = await start(before.machine);
  expect(await closed()).toMatchObject([{ windowSnapshot: early.snapshot }]);
  expect([...shell.registry.windows.keys()]).toEqual(["first", id]);
  expect(await first.tovane.window.list()).toContainEqual({
    id: early.id,
    title: "",
    isClosed: true,
  });
  // Its page never came.
  shell.registry.windows.get(id)?.window.close();
  expect((await closed()).map(({ windowSnapshot }) => windowSnapshot.windowId)).toEqual([
    id,
    early.id,
  ]);

  const file = shell.appData.global.closedWindowsFile();
  const [entry] = await closed();
  for (const [text, known] of [
    [JSON.stringify([null, { ...entry, windowSnapshot: {} }, entry, { kind: "window" }]), [entry]],
    ['[{"kind": "win', []],
  ] as const) {
    writeFileSync(file, text);
    expect(await (await start(machine)).closed()).toEqual(known);
  }
});

test("a window that opens with the program is not closed for its user, though its page has told nothing", async () => {
  const { shell, close, closed } = await start();
  const { id } = await close("file", { userId: "anna" });
  shell.openWindow({ id, userId: "ben" });
  expect(await closed()).toHaveLength(1);
  shell.getAccountsRegistry().attachUserToWindow(id, "anna");
  expect(await closed()).toEqual([]);
});

test("a window that can't be opened stays in the list, in front", async () => {
  const { shell, first, close, closed } = await start();
  for (const type of ["file", "vault"]) await close(type);
  const [newer, older] = await closed();
  vi.spyOn(shell.registry, "create").mockImplementationOnce(() => {
    throw new Error("No memory");
  });
  expect(await first.tovane.window.restoreClosed(older?.sessionId)).toBe(null);
  expect(await first.tovane.window.restoreClosed("another")).toBe(null);
  expect(await closed()).toEqual([older, newer]);
  expect(await first.tovane.window.restoreClosed()).toEqual(older);
});

test("the newest 25 windows with content are known, until their user logs out or is removed", async () => {
  const { first, openWindow, close, closed } = await start();
  (await openWindow()).window.close();
  await close("new");
  await close("new", { paneState: undefined });
  await close("file", { isEmpty: true });
  expect(await closed()).toEqual([]);

  // Its tabs are those of another space.
  await close("new", { isEmpty: false });
  expect(await closed()).toHaveLength(1);
  const users = ["ben", "cleo", ...Array(23).fill("anna")];
  for (const userId of users) await close("file", { userId });
  const known = async () => (await closed()).map(({ windowSnapshot }) => windowSnapshot.userId);
  expect(await known()).toEqual(users.reverse());
  await first.tovane.accounts.remove("anna");
  await first.tovane.window.forgetClosed("cleo");
  expect(await known()).toEqual(["ben"]);
});

test("what a second window still tells of a user who has logged out is not kept", async () => {
  const { shell, first, open, closed } = await start();
  const { id, snapshot, tovane, window } = await open();
  // The service may have ended the session: what is known stays.
  await first.tovane.accounts.clearToken("anna");
  expect(shell.closedWindows.currentSnapshotsOf(id)).toEqual([snapshot]);
  await first.tovane.window.forgetClosed("anna");
  tovane.window.notifySnapshot(snapshot);
  expect(shell.closedWindows.currentSnapshotsOf(id)).toEqual([]);
  // A device that works as a computer has no user.
  tovane.window.notifySnapshot({ ...snapshot, userId: null });
  window.close();
  expect(await closed()).toMatchObject([{ windowSnapshot: { userId: null } }]);
});

test("each user who has worked in a window gets it back, also while another has it open", async () => {
  const before = await start();
  const { id, snapshot, tovane, window } = await before.open("file", { userId: "anna" });
  tovane.window.notifySnapshot({ ...snapshot, userId: "cleo", isEmpty: true });
  tovane.window.notifySnapshot({ ...snapshot, userId: "ben" });
  before.host.app.quit();
  expect(window.isDestroyed()).toBe(true);

  const { shell, first, closed, bridgeOf } = await start(before.machine);
  shell.registry.windows.get(id)?.window.close();
  const [bens, annas, ...more] = await closed();
  expect([bens, annas].map((entry) => entry?.windowSnapshot.userId)).toEqual(["ben", "anna"]);
  expect(more).toEqual([]);

  await first.tovane.window.restoreClosed(bens?.sessionId);
  await first.tovane.window.restoreClosed(annas?.sessionId);
  expect(await closed()).toEqual([]);
  await settle();
  const [, bensWindow, annasWindow] = shell.registry.getAll();
  const initial = [bensWindow, annasWindow].map((opened) => {
    const { tabsFrom } = bridgeOf(opened?.window.page as never).tovane.window;
    return { isSame: opened?.id === id, tabsFrom };
  });
  const tabsFrom = { windowId: id, userId: "anna" };
  expect(initial).toEqual([
    { isSame: true, tabsFrom: null },
    { isSame: false, tabsFrom },
  ]);

  bensWindow?.window.close();
  annasWindow?.window.close();
  await first.tovane.window.forgetClosed("ben");
  const left = (await closed()).map(({ windowSnapshot }) => windowSnapshot);
  expect(left).toMatchObject([{ userId: "anna", windowId: annasWindow?.id }]);
});
