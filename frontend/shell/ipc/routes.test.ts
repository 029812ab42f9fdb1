// @vitest-environment happy-dom
import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import type { NewWindowRequest } from "#shared/types/windows.ts";
import { pagesOf } from "../browser/testing.ts";
import { argumentsOf, servingShell, settle } from "../testing.ts";

// The guest view is also put into the window's browser tabs, so it counts as a page of that
// window. Its requests must then fail because of its role, not because it has no window.
test("only the program's own pages are answered, unless a channel names others", async () => {
  const { host, shell, openWindow } = servingShell();
  const { window, shellWindow, tovane } = await openWindow();
  await tovane.accounts.add({ id: "anna", email: "anna@example.com", addedAt: 1 }, "secret");
  const view = host.windows.createView(window, { role: "guest" });
  shellWindow.browserTabs.views.set("tab", view);
  const guest = host.transportOf(view.page);

  await expect(guest.request("accounts:getToken", { userId: "anna" })).rejects.toThrow("not for");
  await expect(guest.request("window:getId")).rejects.toThrow("not for");
  // A refusal takes a different form for each kind of call: a request rejects, a synchronous one
  // yields undefined in its slot, and a one-way message is dropped without an answer.
  expect(guest.requestSync(["window:getIdSync"])).toEqual([undefined]);
  guest.message("quit:request");
  expect(window.isDestroyed()).toBe(false);

  // With "guest" in alsoFor the same page gets an answer, and the handler is given the window in
  // which the guest's view lies.
  shell.calls.registerWindowIpc("test:whose", ({ id }) => id, { alsoFor: ["guest"] });
  expect(await guest.request("test:whose")).toBe(shellWindow.id);
});

test("an own page that lies in no window gets empty answers", async () => {
  const { host, bridgeOf } = servingShell();
  // The window is made through the host directly, so the page has the shell's role but no
  // ShellWindow stands behind it.
  const stray = host.windows.create({ width: 1, height: 1, show: false, page: { role: "shell" } });
  const { window, tabs, accounts } = bridgeOf(stray.page).tovane;
  expect(window).toMatchObject({ id: "", initialSpaceId: null });
  // Each call must settle with an empty value instead of rejecting: null for the window and the
  // user, an empty list for the tabs.
  const asked = [window.getId(), accounts.getUserForWindow(), tabs.flushPendingAttached()];
  expect(await Promise.all(asked)).toEqual([null, null, []]);
});

test("a page shows, names, sizes and closes its own window", async () => {
  const { openWindow } = servingShell();
  const other = await openWindow();
  const { id, window, tovane, transport } = await openWindow();
  // Windows open hidden. This message shows the sender's window, while the other one, which never
  // sent it, stays invisible.
  tovane.browser.notifyBootOverlayShown();
  expect([other.window.isVisible(), window.isVisible()]).toEqual([false, true]);

  // A title of spaces is empty once trimmed and becomes "Tovane". The number 42 goes through the
  // raw transport and is ignored, so "Notes" stays.
  await other.tovane.window.setTitle("   ");
  await tovane.window.setTitle(" Notes ");
  await transport.request("window:setTitle", { title: 42 });
  expect(await tovane.window.list()).toEqual([
    { id: other.id, title: "Tovane" },
    { id, title: "Notes" },
  ]);

  // The double click toggles just as the button does, so the toggleMaximize after it brings the
  // window back to its former size.
  await tovane.window.titleBarDoubleClick();
  expect(window.isMaximized()).toBe(true);
  await tovane.window.toggleMaximize();
  expect(window.isMaximized()).toBe(false);
  await tovane.window.toggleFullScreen();
  expect(window.isFullScreen()).toBe(true);
  await tovane.window.minimize();
  expect(window.isMinimized()).toBe(true);

  tovane.quit.closeWindow();
  other.tovane.windowOps.newWindow();
  expect([other.window.isDestroyed(), window.isDestroyed()]).toEqual([false, true]);
  // Two windows, less the closed one, plus the new one, make two again.
  expect(await other.tovane.window.list()).toHaveLength(2);
});

test("a window that is opened for a tab offers it until its page has it", async () => {
  const { shell, openWindow, bridgeOf } = servingShell();
  const { tovane } = await openWindow();
  // Opens a window through the first window's bridge, lets its start settle, and returns the
  // bridge of the new page. The id is compared with the newest registry entry, so a test can't go
  // on with the wrong window.
  const create = async (initialTab: object) => {
    const id = await tovane.window.create({ userId: "ben", initialTab } as NewWindowRequest);
    await settle();
    const opened = shell.registry.getAll().at(-1);
    if (!opened || opened.id !== id) throw new Error("No window was opened.");
    return bridgeOf(opened.window.page).tovane;
  };
  const config = { type: "vault" };

  // The source space of the tab becomes the initial space of the new window, and the user comes
  // from the request.
  const { tabs, window, accounts } = await create({ config, sourceSpaceId: "home" });
  expect([await accounts.getUserForWindow(), window.initialSpaceId]).toEqual(["ben", "home"]);
  const offered = await tabs.flushPendingAttached();
  expect(offered).toMatchObject([{ tabs: [{ config }], targetPaneId: "work" }]);
  // Reading the offer doesn't use it up, and an acknowledgement with a foreign id changes nothing.
  // Only the offer's own pendingAttachId removes it, so a page that reloads before acknowledging
  // still finds its tab.
  await tabs.ackPendingAttached({ pendingAttachId: "another" });
  expect(await tabs.flushPendingAttached()).toEqual(offered);
  await tabs.ackPendingAttached({ pendingAttachId: offered[0]?.pendingAttachId ?? "" });
  expect(await tabs.flushPendingAttached()).toEqual([]);

  // Without a sourceSpaceId the new window is offered no tab at all.
  expect(await (await create({ config })).tabs.flushPendingAttached()).toEqual([]);
});

test("suspensions reach the views, and the end of a peek gives the keyboard back once", async () => {
  const { host, openWindow } = servingShell();
  const { shellWindow, transport } = await openWindow();
  const suspend = vi.spyOn(shellWindow.browserTabs, "setActiveViewSuspended");
  const reapply = vi.spyOn(shellWindow.focusReconciler, "reapply");
  // The raw message lets a test leave fields out and so see the defaults.
  const ask = (request: object) => transport.message("browser:setActiveViewSuspended", request);

  ask({ source: "sidebar-peek", suspended: true, muteAudio: false });
  // A missing "suspended" counts as false and a missing "muteAudio" as true, as the second
  // recorded call shows.
  ask({ source: "sync-gate" });
  host.clock.advance(0);
  expect(suspend.mock.calls).toEqual([
    ["sidebar-peek", true, { muteAudio: false }],
    ["sync-gate", false, { muteAudio: true }],
  ]);
  // Neither message ends a peek: the first begins one, and the second comes from another source.
  expect(reapply).not.toHaveBeenCalled();

  // Both releases arrive before the timer of zero milliseconds runs. The first schedules the
  // restoring of focus and the second finds it already pending, so reapply is called once.
  ask({ source: "sidebar-peek" });
  ask({ source: "sidebar-peek" });
  host.clock.advance(0);
  expect(reapply.mock.calls).toEqual([["sidebar-peek-release", { force: true }]]);
});

/**
 * Gives a window of user "anna" in the space "home" with one open page, along with the helpers of
 * the shell and of the pages. The title arrives by an event, as the attach payload is expected to
 * carry it later.
 */
async function windowWithTab() {
  const serving = servingShell();
  const source = await serving.openWindow({ userId: "anna", currentSpaceId: "home" });
  const pages = pagesOf(source);
  await pages.open("tab");
  const { page } = pages.viewOf("tab");
  serving.host.fire(page, "page-title-updated", "Example");
  return {
    ...serving,
    ...pages,
    source,
    page,
    // What the caller passes is spread last, so a test can also replace the tab id.
    move: (to: object) =>
      source.transport.request("browser:moveTabToWindow", { tabId: "tab", ...to }),
  };
}

// Between windows of one user the live page itself changes windows. For another user the page is
// destroyed, and the target is told of the tab with crossUser set.
test.each([
  ["anna", false],
  ["ben", true],
])("a tab that moves to a window of %s", async (userId, crossUser) => {
  const { host, openWindow, move, page } = await windowWithTab();
  const target = await openWindow({ userId, currentSpaceId: "work" });
  const attached = vi.fn();
  target.tovane.browser.onTabAttached(attached);

  expect(await move({ targetWindowId: target.id })).toEqual({
    ok: true,
    targetWindowId: target.id,
  });
  expect(attached.mock.lastCall?.[0]).toMatchObject({ tabId: "tab", title: "Example", crossUser });
  expect(page.isDestroyed()).toBe(crossUser);
  // For "ben" the page is gone, so crossUser alone satisfies this. For "anna" the host must name
  // the target as the page's window.
  expect(crossUser || host.windows.of(page) === target.window).toBe(true);
});

test("a window made for a tab has the source's user and space, and goes when the move fails", async () => {
  const { shell, source, move, page } = await windowWithTab();
  expect(await move({ targetWindowId: "x" })).toEqual({
    ok: false,
    error: "target window not found",
  });
  // An unknown window or tab is answered with ok false, whereas the missing space below makes the
  // request reject.
  expect(await move({ tabId: "x" })).toEqual({ ok: false, error: "tab not found in engine" });
  // No target is named, so a window has to be made, and it takes its space from the source. With
  // that set to null there is none to take.
  source.tovane.window.setCurrentSpace(null);
  await expect(move({})).rejects.toThrow("Target window has no spaceId");
  // After three failed moves the source is the only window left.
  expect(shell.registry.getAll()).toHaveLength(1);

  source.tovane.window.setCurrentSpace("home");
  const { targetWindowId: id } = (await move({})) as { targetWindowId: string };
  expect(shell.getAccountsRegistry().getUserForWindow(id)).toBe("anna");
  expect(shell.initialTabs.initialAttachedForWindow(id)).toMatchObject([
    { tabs: [{ config: { type: "browser", browserTabId: "tab" } }], sourceSpaceId: "home" },
  ]);
  // The page belongs to the new window by now, so closing the one it came from must not destroy
  // it.
  source.window.close();
  expect(page.isDestroyed()).toBe(false);
});

test("the system's browser gets web addresses only", async () => {
  const { host, openWindow } = servingShell();
  const { shell } = (await openWindow()).tovane;
  const opened = vi.spyOn(host.system, "openExternal");
  expect(await shell.openSystemBrowser("file:///etc/passwd")).toEqual({ success: false });
  // The scheme is matched whatever its case, and the address is passed on as it was written.
  expect(await shell.openSystemBrowser("HTTPS://a.example/")).toEqual({ success: true });
  // openExternal is judged by the recorded calls alone: the list below has exactly the two web
  // addresses, so neither file address reached the system.
  await shell.openExternal("file:///etc/passwd");
  await shell.openExternal("https://b.example/");
  const addresses = ["HTTPS://a.example/", "https://b.example/"];
  await vi.waitFor(() => expect(opened.mock.calls.flat()).toEqual(addresses));
});

test("the tokens of apps last until they expire or are cleared", async () => {
  const { host, shell, openWindow } = servingShell();
  const { apps } = (await openWindow()).tovane;
  // Tokens are set under capital letters and read under small ones, so this also shows that the
  // case of an id doesn't matter.
  const tokens = () => ["a", "b", "c"].map((id) => shell.appIdentities.tokenOf(id));
  await apps.setIdentityToken("A", "short", host.clock.now + 1000);
  // An expiry of 0 means that the token doesn't expire: it outlasts the advance of the clock
  // below.
  await apps.setIdentityToken("B", "lasting", 0);
  await apps.setIdentityToken("C", "cleared", 0);
  await apps.clearIdentityToken("C");
  expect(tokens()).toEqual(["short", "lasting", null]);
  // The clock now stands exactly at the expiry of "short", and the token is already gone at that
  // moment.
  host.clock.advance(1000);
  expect(tokens()).toEqual([null, "lasting", null]);
  // Without an id, every token is cleared.
  await apps.clearIdentityToken();
  expect(tokens()).toEqual([null, null, null]);
});

test("files and folders of this device are chosen, and a folder is shown in the system's own program", async () => {
  const { host, shell: program, openWindow } = servingShell();
  const { dialog, shell } = (await openWindow()).tovane;
  const home = host.app.getPath("home");
  const opened = vi.spyOn(host.system, "openPath");

  // No answer is queued yet, which the dialog reports as canceled.
  expect(await dialog.openDirectory()).toEqual({ success: false, canceled: true });
  host.answers.open.push({ canceled: false, filePaths: [join(home, "Work")] });
  const chosen = { success: true, path: join(home, "Work"), name: "Work" };
  expect(await dialog.openDirectory()).toEqual({
    ...chosen,
    deviceId: expect.stringMatching(/^[\da-f]{16}$/),
  });

  const filters = [{ name: "CSV files", extensions: ["csv"] }];
  host.answers.open.push({ canceled: false, filePaths: [join(home, "a.csv")] });
  const file = { success: true, path: join(home, "a.csv"), name: "a.csv" };
  expect(await dialog.openFile({ title: "Passwords", filters })).toEqual(file);
  // A dialog that can't open is reported as a failed result and doesn't reject. This mocked call
  // takes the place of the real one, so the list below has three dialogs though four were asked
  // for.
  vi.spyOn(host.dialogs, "open").mockRejectedValueOnce(new Error("File dialogs need zenity."));
  const failure = { success: false, error: "File dialogs need zenity." };
  expect(await dialog.openFile()).toEqual(failure);
  expect(argumentsOf(host, "open").map(([, options]) => options)).toEqual([
    { kind: "folder", title: "Select folder to mount" },
    { kind: "folder", title: "Select folder to mount" },
    { kind: "file", title: "Passwords", filters },
  ]);

  // The folder was only named in a dialog answer and never made on disk. The path in the result
  // shows that "~" is replaced by the home folder.
  const missing = { success: false, error: "Folder does not exist", path: join(home, "Work") };
  expect(await shell.openPath("~/Work")).toEqual(missing);
  expect(await shell.openPath("~")).toEqual({ success: true, path: home });
  // The system tells of a failure by a text it resolves with, and that text becomes the error.
  opened.mockResolvedValueOnce("No program opens it.");
  expect(await shell.openPath(home)).toEqual({ success: false, error: "No program opens it." });

  // What would start is not opened, by whatever name.
  const script = join(home, "run");
  const app = join(home, "Calculator.app");
  const link = join(home, "notes");
  // The execute bits make this file a program, even with no extension in its name.
  writeFileSync(script, "", { mode: 0o755 });
  mkdirSync(app);
  symlinkSync(app, link);
  expect(await shell.openPath(script)).toEqual({ success: true, path: script });
  // From here on the shell takes itself to be on macOS, where a folder ending in ".app" is a
  // program.
  Object.assign(program.environment, { platform: "darwin" });
  expect(await shell.openPath(link)).toEqual({ success: true, path: link });
  // Both are shown in their folder instead of being opened. The link is followed, so its target
  // "Calculator.app" is shown, though the answer repeats the path that was asked for.
  expect(argumentsOf(host, "showItemInFolder")).toEqual([[script], [app]]);
  // Only the two requests for the home folder got as far as being opened.
  expect(opened.mock.calls).toEqual([[home], [home]]);
});
