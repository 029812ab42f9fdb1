// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import type { TabConfig } from "#shared/types/tab-config.ts";
import type { WindowSnapshot } from "#shared/types/windows.ts";
import { servingShell, settle } from "../testing.ts";

const snapshotWith = (type: string, members: Partial<WindowSnapshot> = {}): WindowSnapshot => ({
  windowId: "closed",
  capturedAt: 1,
  userId: "anna",
  spaceId: "home",
  paneState: {
    activePaneId: "work",
    chat: { threadId: null },
    work: { visible: true, activeTabId: "t", tabIds: ["t"], tabs: [{ type } as TabConfig] },
  },
  ...members,
});

async function start() {
  const serving = servingShell();
  const first = await serving.openWindow({ userId: "ben" });
  const open = async (snapshot?: WindowSnapshot) => {
    const opened = await serving.openWindow();
    if (snapshot) opened.tovane.window.notifySnapshot(snapshot);
    return opened;
  };
  const closed = () => first.tovane.window.getRecentlyClosed();
  return { ...serving, first, open, closed };
}

test("a closed window opens again with its tabs, its user and its space, and only once", async () => {
  const { shell, first, open, closed, bridgeOf } = await start();
  const [onClosed, onConsumed] = [vi.fn(), vi.fn()];
  first.tovane.window.onClosed(onClosed);
  first.tovane.window.onClosedConsumed(onConsumed);
  const snapshot = snapshotWith("file");
  (await open(snapshotWith("vault"))).window.close();
  (await open(snapshot)).window.close();
  const [entry, older] = await closed();
  expect(entry).toMatchObject({ kind: "window", windowSnapshot: snapshot });
  expect(entry?.sessionId).toMatch(/^window:\d+:[0-9a-z]{6}$/);
  expect(onClosed.mock.calls).toEqual([[older], [entry]]);

  const { sessionId } = entry as { sessionId: string };
  const asked = [sessionId, sessionId].map((id) => first.tovane.window.restoreClosed(id));
  expect(await Promise.all(asked)).toEqual([entry, null]);
  expect(onConsumed.mock.calls).toEqual([[{ sessionId }]]);
  expect(await closed()).toEqual([older]);
  await settle();
  const [, again, ...more] = shell.registry.getAll();
  expect(more).toEqual([]);
  const { window, accounts } = bridgeOf(again?.window.page as never).tovane;
  expect(window).toMatchObject({ initialSnapshot: snapshot, initialSpaceId: "home" });
  expect(await accounts.getUserForWindow()).toBe("anna");
});

test("a window that can't be opened stays in the list, in front", async () => {
  const { shell, first, open, closed } = await start();
  for (const type of ["file", "vault"]) (await open(snapshotWith(type))).window.close();
  const [newer, older] = await closed();
  vi.spyOn(shell.registry, "create").mockImplementationOnce(() => {
    throw new Error("No memory");
  });
  expect(await first.tovane.window.restoreClosed(older?.sessionId)).toBe(null);
  expect(await first.tovane.window.restoreClosed("another")).toBe(null);
  expect(await closed()).toEqual([older, newer]);
  expect(await first.tovane.window.restoreClosed()).toEqual(older);
});

test("the newest 25 windows with content are known, until their user is removed", async () => {
  const { first, open, closed } = await start();
  (await open()).window.close();
  (await open(snapshotWith("new"))).window.close();
  (await open({ windowId: "broken" } as WindowSnapshot)).window.close();
  expect(await closed()).toEqual([]);

  const { paneState } = snapshotWith("new");
  const chat = snapshotWith("new", { paneState: { ...paneState, chat: { threadId: "t" } } });
  (await open(chat)).window.close();
  for (let count = 0; count < 25; count++) {
    (await open(snapshotWith("file", { userId: count ? "anna" : "ben" }))).window.close();
  }
  expect((await closed()).map(({ windowSnapshot }) => windowSnapshot.userId)).toEqual([
    ...Array(24).fill("anna"),
    "ben",
  ]);
  await first.tovane.accounts.remove("anna");
  expect(await closed()).toMatchObject([{ windowSnapshot: { userId: "ben" } }]);
});
