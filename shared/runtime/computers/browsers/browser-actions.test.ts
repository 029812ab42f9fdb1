import { expect, onTestFinished, test, vi } from "vitest";
import { testRuntime } from "../../testing.ts";
import { ComputerPanel } from "../panel/computer-panel.ts";
import { openBrowserSession } from "./new-session.ts";

/** A panel whose service answers every request with `body`. */
function openPanel(body: object) {
  const post = vi.fn(async (_route: string, _request?: object) => Response.json(body));
  const insert = vi.fn(async () => ({}) as never);
  const runtime = testRuntime({
    api: { rpc: { post } as never, baseUrl: "https://api.test" },
    browser: { openUrl: vi.fn(async () => null) },
    db: { insert, watchRows: () => () => {} },
    space: { currentSpaceId: "home" },
    toast: { success: vi.fn(() => ""), error: vi.fn(() => "") },
  });
  const panel = new ComputerPanel(runtime);
  onTestFinished(() => panel.close());
  return { insert, panel, post, runtime };
}

test("two quick clicks make one session, also where the computer's profile has not come yet", async () => {
  const session = { sessionId: "session", url: "https://live.test", protocol: "iframe" };
  const { insert, panel, post, runtime } = openPanel(session);
  await Promise.all([openBrowserSession(panel, "office"), openBrowserSession(panel, "office")]);
  expect(post).toHaveBeenCalledTimes(1);
  expect(insert).not.toHaveBeenCalled();
  expect(runtime.browser.openUrl).toHaveBeenCalledWith(
    expect.objectContaining({ url: session.url, computerId: "office" }),
  );
  expect(runtime.toast.error).not.toHaveBeenCalled();
});

test("the user's own browser opens the page on which it is paired", async () => {
  const profile = { id: "profile", name: "Chrome", provider: "chrome" };
  const { panel, post, runtime } = openPanel({ profile, session: { id: "a token" } });
  const open = vi.spyOn(runtime.utils, "openSystemBrowser");
  await openBrowserSession(panel, "office", "chrome");
  expect(post.mock.calls[0]?.[1]).toMatchObject({
    json: { computerId: "office", browser: "Chrome" },
  });
  expect(open).toHaveBeenCalledWith("https://api.test/extension-pair?token=a+token");
});

test("a profile that is not stored yet is left alone", async () => {
  const { panel, post } = openPanel({});
  const { browsers } = panel.actions;
  const id = "__current-device-live-browser-profile__";
  await expect(browsers.changeProxy(id, "enable")).rejects.toThrow("not ready yet");
  await expect(browsers.setAutomaticVerification(id, true)).rejects.toThrow("not ready yet");
  expect(post).not.toHaveBeenCalled();
});
