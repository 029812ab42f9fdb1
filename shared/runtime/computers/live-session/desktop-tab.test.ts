/*
 * Follows a desktop tab through its session: starting, waiting for an address, showing the stream,
 * losing it, failing and closing. A test panel answers the requests and records them, so the tests
 * can count how many sessions were asked for or ended. Rows of live sessions are swapped in where
 * a tab should learn of an address without a request.
 */
import { afterEach, expect, test, vi } from "vitest";
import { liveSessionNotReady } from "../../../types/failure-codes.ts";
import type { DesktopTabConfig } from "../../../types/tab-config.ts";
import { replaceMembers } from "../../testing.ts";
import { openTestPanel } from "../panel/testing.ts";
import { DesktopTab } from "./desktop-tab.ts";

const url = "ws://127.0.0.1/ws/screen/secret";
const config: DesktopTabConfig = { type: "desktop", computerId: "c", computerLabel: "Blue" };

// One test fakes the timers; the others poll in real time.
afterEach(() => void vi.useRealTimers());

/** The tab of a session whose address is asked for in vain so often. */
async function openTab(stored: object = {}, refusals = 1, answers: object = {}) {
  const closeTabById = vi.fn();
  // Requests are texts that start with their method, such as "POST", which is also the key into
  // `answers`.
  const opened = await openTestPanel(
    (request) => {
      // Looked up anew for each request, so a test can change `answers` while its tab lives.
      const answer = (answers as Record<string, unknown>)[request.split(" ")[0] ?? ""];
      if (answer instanceof Error) throw answer;
      // Only GETs use up refusals: with the default of 1 the first is told that the session isn't
      // ready and the second gets the address.
      if (request.startsWith("GET") && refusals-- > 0) {
        return Response.json({ error: liveSessionNotReady }, { status: 409 });
      }
      // Starting a session yields no address; the tab has to ask for it with a GET.
      return { sessionId: "s", protocol: "native", ...(request.startsWith("GET") && { url }) };
    },
    {
      computer: { deviceComputerId: "own" },
      panes: { closeTabById, closeSessionTabs: vi.fn() as never },
    },
  );
  const tab = new DesktopTab("t", { ...config, ...stored }, opened.runtime);
  return { ...opened, tab, closeTabById };
}

test("a tab starts its session, waits for the stream and shows it once there is a picture", async () => {
  vi.useFakeTimers();
  const { requests, tab } = await openTab();
  tab.connect();
  // The second call must not start a second session; the count of POSTs at the end proves it.
  tab.connect();
  expect([tab.status, tab.statusText]).toEqual(["creating", "Starting session…"]);
  expect(tab.isStarting).toBe(true);
  await vi.advanceTimersByTimeAsync(400);
  expect([tab.status, tab.statusText]).toEqual(["connecting", "Opening session…"]);
  expect(tab.isStarting).toBe(false);
  // 900 ms in all, by which time the tab has asked again after the one refusal.
  await vi.advanceTimersByTimeAsync(500);
  expect(tab.config).toEqual({ ...config, sessionId: "s", url, protocol: "native" });
  expect([tab.shouldMountStream, tab.isShowingContent]).toEqual([true, false]);
  // An address alone mounts the stream; its content counts as shown only after this.
  tab.noteLoaded();
  // Opening the same session again, here without its address, must keep the picture.
  tab.resetForOpen({ ...config, sessionId: "s" });
  expect([tab.isShowingContent, tab.statusText]).toEqual([true, ""]);
  expect(requests.filter((request) => request.startsWith("POST"))).toHaveLength(1);
  tab.dispose();
});

test("a session that is known by its row opens without another answer of the service", async () => {
  // The count of refusals never runs out, so no GET can give the address and only the row is left
  // as its source.
  const { panel, tab } = await openTab({ sessionId: "s" }, Number.POSITIVE_INFINITY);
  const rows = [{ id: "s", url, protocol: "native" }];
  replaceMembers(panel.rows.liveSessionsByComputer, { of: () => rows });
  tab.connect();
  await expect.poll(() => tab.status).toBe("ready");
  tab.dispose();
});

test("a session that has got another address goes on there", async () => {
  const { panel, tab } = await openTab({ sessionId: "s", url, protocol: "native" });
  const rows = [{ id: "s", url: `${url}-2`, protocol: "native" }];
  replaceMembers(panel.rows.liveSessionsByComputer, { of: () => rows });
  // The row has another address than the tab, so the loss leads there instead of to a failure.
  await tab.loseStream("Connection lost");
  expect([tab.status, tab.config.url]).toEqual(["ready", `${url}-2`]);
  // Now the row holds the address that was just lost, so there is nowhere to go on and the message
  // is shown.
  await tab.loseStream("Connection lost");
  expect([tab.status, tab.error]).toEqual(["failed", "Connection lost"]);
  tab.dispose();
});

test("what fails can be tried again, with one new session", async () => {
  // An Error among the answers is thrown for each request of that method.
  const answers: Record<string, unknown> = { POST: new Error("No") };
  const { closeTabById, requests, tab } = await openTab({}, 0, answers);
  tab.connect();
  await expect.poll(() => tab.error).toBe("Failed to create session");
  expect(tab.errorActionLabel).toBe("Close");
  await tab.runErrorAction();
  expect(closeTabById).toHaveBeenCalledWith("t", { force: true });
  // The tab closed only in name, as `closeTabById` is a mock, so it can still be retried once
  // POSTs succeed.
  delete answers.POST;
  tab.retry();
  await expect.poll(() => tab.status).toBe("ready");
  tab.fail("The screen of this computer has ended.");
  expect([tab.status, tab.shouldMountStream]).toEqual(["failed", false]);
  tab.retry();
  await expect.poll(() => tab.status).toBe("ready");
  // The one that threw, the one after the first retry, and a new one after the failed screen: a
  // retry doesn't take up the old session.
  expect(requests.filter((request) => request.startsWith("POST"))).toHaveLength(3);
  tab.dispose();
});

test("no screen is watched on itself, whatever the tab carries", async () => {
  // "own" is the id of this device in the test panel. The session and address are given to show
  // that even they don't get the stream mounted.
  const { requests, tab } = await openTab({ computerId: "own", sessionId: "s", url });
  tab.connect();
  expect([tab.status, tab.error, tab.shouldMountStream]).toEqual([
    "failed",
    "You can't view this computer's live session from itself.",
    false,
  ]);
  expect(requests).toEqual([]);
  tab.dispose();
});

test("a running session is asked about before its tab closes, and may go on", async () => {
  const { closeTabById, requests, tab } = await openTab({ sessionId: "s", url, display: ":1" });
  // There is nothing to confirm until a close is pending.
  expect(tab.getCloseConfirm()).toBeNull();
  const choose = (option: string) => {
    // Set before each choice, since every option ends the pending close.
    tab.setPendingClose(true);
    const confirm = tab.getCloseConfirm();
    expect(confirm?.subtitle).toContain("still running on Blue :1.");
    confirm?.options.find(({ id }) => id === option)?.run();
    expect(tab.pendingClose).toBe(false);
  };
  choose("cancel");
  expect(closeTabById).not.toHaveBeenCalled();
  choose("keep-running");
  expect(closeTabById).toHaveBeenCalledOnce();
  // Keeping the session closes the tab without telling the service; only the last choice sends a
  // DELETE.
  expect(requests).toEqual([]);
  choose("end-session");
  await expect.poll(() => requests).toEqual(["DELETE /spaces/home/computers/c/live-sessions/s"]);
});
