import { expect, test, vi } from "vitest";
import { replaceMembers } from "../../testing.ts";
import type { BrowserTabRow } from "../list/computer-settings-store.ts";
import { openTestPanel } from "../panel/testing.ts";
import { connectBrowser, openBrowserSession } from "./new-session.ts";

test("two quick clicks make one session, also where the computer's profile has not come yet", async () => {
  const url = "https://live.test";
  const { panel, requests, runtime, toasts } = await openTestPanel(() => ({ sessionId: "s", url }));
  const open = vi.spyOn(runtime.browser, "openUrl").mockResolvedValue(null);
  await Promise.all([openBrowserSession(panel, "c"), openBrowserSession(panel, "c")]);
  expect(requests).toEqual(["POST /spaces/home/browsers/sessions"]);
  expect(toasts).toEqual(["success: Browser session created"]);
  expect(open).toHaveBeenCalledWith(expect.objectContaining({ url, computerId: "c" }));
});

test("a new session opens in the user's own browser where the program has none", async () => {
  const url = "https://live.test/";
  const { panel, runtime } = await openTestPanel(() => ({ sessionId: "s", url }));
  Object.assign(runtime, { canBrowse: false });
  const open = vi.spyOn(runtime.utils, "openUrl");
  await openBrowserSession(panel, "c");
  await vi.waitFor(() => expect(open).toHaveBeenCalledWith(url));
});

test("the user's own browser opens the page on which it is paired", async () => {
  const profile = { id: "p", name: "Chrome", provider: "chrome", computer_id: "c" };
  const answer = vi.fn(() => ({ profile, session: { id: "a token" } }));
  const { panel, runtime } = await openTestPanel(answer);
  replaceMembers(runtime.api, { baseUrl: "https://api.test" });
  const open = vi.spyOn(runtime.utils, "openSystemBrowser");
  await openBrowserSession(panel, "c", profile);
  const route = "POST /spaces/home/browsers/extension/connect";
  expect(answer).toHaveBeenCalledWith(route, { computerId: "c", browser: "Chrome" });
  expect(open).toHaveBeenCalledWith("https://api.test/extension-pair?token=a+token");
});

test("a toast tells why the browser that was chosen does not open", async () => {
  const { panel, runtime, toasts } = await openTestPanel(() => ({
    profile: { id: "p", name: "Vivaldi", provider: "chrome" },
    session: { id: "token" },
  }));
  const open = vi.spyOn(runtime, "openPairingPage").mockResolvedValueOnce("Vivaldi is broken");
  await connectBrowser(panel, "c", "Vivaldi");
  await connectBrowser(panel, "c");
  expect(open.mock.calls).toEqual([
    ["token", "Vivaldi"],
    ["token", "Browser"],
  ]);
  expect(toasts).toEqual(["error: Vivaldi is broken"]);
});

test("a profile that is not stored yet is left alone", async () => {
  const { panel, requests } = await openTestPanel();
  const { browsers } = panel.actions;
  const id = "__current-device-live-browser-profile__";
  await expect(browsers.changeProxy(id, "enable")).rejects.toThrow("not ready yet");
  await expect(browsers.setAutomaticVerification(id, true)).rejects.toThrow("not ready yet");
  expect(requests).toEqual([]);
});

test("the program of another device closes its page, and the tab stays in the list until it has", async () => {
  const page = { browserTabId: "t", sessionId: "s", profileId: "p", navigationGeneration: 2 };
  const calls: unknown[] = [];
  let message = "Busy";
  const { changeRow, panel, runtime } = await openTestPanel((_request, json) => {
    const { method, params } = json as { method: string; params: object };
    calls.push([method, params]);
    if (method.endsWith(".list")) return { result: { ok: true, value: [page] } };
    return { result: { ok: !message, code: "busy", message } };
  });
  changeRow({ connection_state: "online" });
  const tab = { id: "t", computer_id: "c" } as BrowserTabRow;
  await expect(panel.actions.browsers.closeTab(tab)).rejects.toThrow("Busy");
  expect(runtime.db.delete).not.toHaveBeenCalled();
  message = "";
  await panel.actions.browsers.closeTab(tab);
  expect(calls.at(-1)).toEqual(["browser.engine.lifecycle.destroy", expect.objectContaining(page)]);
  expect(runtime.db.delete).toHaveBeenCalledWith("browser_tabs", "id = ?", ["t"]);
});
