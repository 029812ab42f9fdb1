import { expect, onTestFinished, test, vi } from "vitest";
import type { SqlRow } from "../../../sync/engine.ts";
import { replaceMembers } from "../../testing.ts";
import { TabLifecycleManager } from "../../workspace/tabs/lifecycle/tab-lifecycle-manager.ts";
import { SiteUsers } from "../passwords/site-users.ts";
import { startBrowser } from "../testing.ts";
import { KeptPages, takeOverPage } from "./kept-pages.ts";

/** Two pages, of which the second one shows. */
async function openPages() {
  const started = startBrowser();
  const { browser, runtime } = started;
  const sample = { audible: false, workingSetKB: 300_000, pagesInProcess: 2 };
  started.answers.set("sample", sample);
  for (const url of ["https://a.test/", "https://b.test/"]) await browser.openUrl({ url });
  const { browserTabId: id, page } = started.pageTab(0);
  await vi.waitFor(() => expect(page.isLive).toBe(true));
  const lifecycle = new TabLifecycleManager(runtime);
  onTestFinished(() => lifecycle.close());
  lifecycle.setConfig({ ...lifecycle.activeConfig, recentlyVisibleMs: 0 });
  replaceMembers(runtime.tabs, { lifecycle });
  await lifecycle.followWebPages();
  await lifecycle.tick();
  const say = (type: string, payload: object, isTop = true, beganAt = 1) => {
    const document = { id: `${isTop}${beganAt}`, isTop, beganAt };
    started.tell("onTabMessage", { tabId: id, msg: { type, payload: { ...payload, document } } });
  };
  const reasons = () => lifecycle.blockingReasons(id, "discard");
  return { ...started, id, lifecycle, page, reasons, sample, say };
}

test("a page is ended when it is unloaded, and comes back with its tab", async () => {
  const { calls, id, lifecycle, page, pageTab, requests, tabs, tell } = await openPages();
  expect(await lifecycle.forceDiscard(id)).toBe(true);
  expect([page.isLive, calls.at(-1)]).toEqual([false, "lifecycle.discard"]);
  tabs.setActiveTab(pageTab(0).id);
  await vi.waitFor(() => expect(page.isLive).toBe(true));
  const covers = () => requests.filter(({ name }) => name === "cover").length;
  expect([lifecycle.getSubject(id)?.state, covers()]).toEqual(["restoring", 1]);
  tell("onNavigated", { tabId: id, url: "https://a.test/", navigationGeneration: 2 });
  await vi.waitFor(() => expect(lifecycle.getSubject(id)?.state).toBe("live"));
  expect(covers()).toBe(2);
  tabs.closeTab(pageTab(0).id, { force: true });
  await vi.waitFor(() => expect(lifecycle.getSubject(id)).toBeUndefined());
});

test("each document of a page can speak against it, until it is gone", async () => {
  const { lifecycle, id, reasons, sample, say } = await openPages();
  expect(reasons()).toEqual([]);
  say("formInput", { hasInput: true }, false);
  expect(reasons()).toEqual(["has-form-input", "unsaved-changes"]);
  say("gone", {}, false);
  say("formInput", { hasInput: true }, false);
  say("media", { isActive: false }, true, 2);
  expect(reasons()).toEqual([]);
  sample.audible = true;
  await lifecycle.tick();
  sample.audible = false;
  await lifecycle.tick();
  expect(reasons()).toEqual(["audible"]);
  expect(lifecycle.getSubject(id)?.collectSignals().estimatedMemoryKB).toBe(150_000);
});

test("what was typed is kept while it is typed, and no longer than it is there", async () => {
  const { answers, runtime, say } = await openPages();
  const written: string[] = [];
  vi.spyOn(runtime.db, "writeTransaction").mockImplementation(async (write) => {
    const execute = async (text: string, values: unknown[] = []) => {
      written.push(JSON.stringify([text, values]));
      return { rowsAffected: 1 };
    };
    return write({ execute } as never);
  });
  const fields = [{ selector: "#name", value: "Anna" }];
  answers.set("page.runScript", { url: "https://a.test/", scrollY: 0, fields, focused: null });
  say("formInput", { hasInput: true });
  say("typed", {});
  await vi.waitFor(() => expect(written.at(-1)).toContain("Anna"));
  // The form was sent off, and another document has come.
  say("media", { isActive: false }, true, 2);
  await vi.waitFor(() => expect(written.at(-1)).toContain("DELETE"));
});

test.each(["put in", "written anew"])(
  "what was typed in a page that goes by itself is offered once the tab is back there, until it is %s",
  async (end) => {
    const { answers, browser, id, page, runtime, say, tell } = await openPages();
    const rows = new Map<unknown, SqlRow>();
    vi.spyOn(runtime.db, "getAll").mockImplementation(async () => [...rows.values()]);
    vi.spyOn(runtime.db, "writeTransaction").mockImplementation(async (write) => {
      const execute = async (text: string, values: SqlRow[string][] = []) => {
        const [, , url = null, form_values = null] = values;
        if (/INSERT.*_secret/s.test(text)) rows.set(url, { url, form_values, scroll_y: 0 });
        if (/DELETE FROM browser_tab_state_secret/.test(text)) rows.delete(values[1]);
        return { rowsAffected: 1 };
      };
      return write({ execute } as never);
    });
    const offers = vi.spyOn(runtime.toast, "custom");
    const url = "https://a.test/";
    const fields = [{ selector: "#letter", value: "Dear" }];
    answers.set("page.runScript", { url, scrollY: 0, fields, focused: null });
    say("formInput", { hasInput: true });
    say("typed", {});
    await vi.waitFor(() => expect(rows.size).toBe(1));
    const arriveAt = (url: string, isByItself: boolean) => {
      const navigationGeneration = page.navigationGeneration + 1;
      tell("onNavigated", { tabId: id, url, isByItself, navigationGeneration });
    };
    arriveAt("https://a.test/sign-in", true);
    say("media", { isActive: false }, true, 2);
    await vi.waitFor(() => expect([...rows.keys()]).toEqual([`${url}\n\nleft`]));
    // A page that is opened anew meanwhile waits for nothing.
    const anew = new KeptPages(runtime, id);
    await anew.giveBack();
    anew.close();

    const scripts = vi.spyOn(browser, "executeJS").mockResolvedValue(true);
    // Some sites lead back by themselves, and some pages load themselves again and again.
    arriveAt(url, true);
    arriveAt(url, true);
    await vi.waitFor(() => expect(offers).toHaveBeenCalledOnce());
    const hasPutIn = () => scripts.mock.calls.some(([, script]) => script.includes("Dear"));
    expect(hasPutIn()).toBe(false);
    if (end === "written anew") {
      scripts.mockResolvedValueOnce({ url, scrollY: 0, fields, focused: null });
      say("formInput", { hasInput: true }, true, 3);
      say("typed", {}, true, 3);
      await vi.waitFor(() => expect(rows.size).toBe(2));
      arriveAt("https://a.test/sent", false);
      say("media", { isActive: false }, true, 4);
      await vi.waitFor(() => expect(rows.size).toBe(0));
      arriveAt(url, false);
      await new Promise((resolve) => setTimeout(resolve));
      return expect(offers).toHaveBeenCalledOnce();
    }
    offers.mock.lastCall?.[0].actions?.[0]?.onClick?.();
    await vi.waitFor(() => expect(hasPutIn()).toBe(true));
  },
);

test("what was entered waits behind a sign-in, also one at the same address", async () => {
  const { browser, id, page, runtime, tell } = await openPages();
  const url = "https://a.test/";
  const text = { selector: "#text", value: "It went out at noon" };
  const row = { url, scroll_y: 0, form_values: JSON.stringify([text]) };
  vi.spyOn(runtime.db, "getAll").mockResolvedValue([row]);
  const written: string[] = [];
  vi.spyOn(runtime.db, "writeTransaction").mockImplementation(async (write) => {
    const execute = async (_: string, values: unknown[] = []) => {
      written.push(JSON.stringify(values));
      return { rowsAffected: 1 };
    };
    return write({ execute } as never);
  });
  const scripts = vi.spyOn(browser, "executeJS").mockResolvedValue(false);
  const kept = new KeptPages(runtime, id);
  onTestFinished(() => kept.close());
  const isBack = kept.giveBack();
  await vi.waitFor(() => expect(scripts).toHaveBeenCalledOnce());
  const arriveAt = (url: string) =>
    tell("onNavigated", { tabId: id, url, navigationGeneration: page.navigationGeneration + 1 });
  // It is nothing for another site.
  arriveAt("https://b.test/");
  const name = { selector: "#name", value: "anna" };
  scripts.mockResolvedValueOnce({ url, scrollY: 0, fields: [name], focused: null });
  await kept.keep();
  expect(scripts).toHaveBeenCalledTimes(2);
  expect(written.at(-1)).toContain(JSON.stringify(JSON.stringify([name, text])).slice(1, -1));
  // It was sent.
  await kept.forget();
  expect(written.at(-1)).not.toContain("anna");
  expect(written.at(-1)).toContain("noon");
  scripts.mockResolvedValue(true);
  arriveAt(url);
  await isBack;
  expect(scripts.mock.calls.at(-2)?.[1]).toContain("noon");
});

test("what somebody entered is put into nobody else's form, unless the user says so", async () => {
  const { browser, id, page, runtime, tell } = await openPages();
  const users = new SiteUsers();
  replaceMembers(runtime.passwordFill, { filling: { users } });
  const url = "https://a.test/form";
  const rowOf = (user: string) => {
    const form_values = JSON.stringify([{ selector: "#text", value: `I, ${user}` }]);
    return { url: `${url}\n${user}`, scroll_y: 0, form_values };
  };
  vi.spyOn(runtime.db, "getAll").mockResolvedValue([rowOf("ben"), rowOf("anna"), rowOf("cleo")]);
  vi.spyOn(runtime.db, "writeTransaction").mockResolvedValue(undefined);
  const putIn: (string | undefined)[] = [];
  vi.spyOn(browser, "executeJS").mockImplementation(async (_, script) => {
    const [text] = /I, \w+/.exec(script) ?? [];
    if (text) putIn.push(text);
    return page.url === url;
  });
  const offers = vi.spyOn(runtime.toast, "custom");
  const kept = new KeptPages(runtime, id);
  onTestFinished(() => kept.close());
  const arrive = () =>
    tell("onNavigated", { tabId: id, url, navigationGeneration: page.navigationGeneration + 1 });
  arrive();
  // The site has kept signed in who was the last one there.
  await kept.giveBack();
  expect(putIn).toEqual(["I, ben"]);
  arrive();
  await vi.waitFor(() => expect(offers).toHaveBeenCalledTimes(2));
  users.noteSignIn(url, "Anna");
  arrive();
  await vi.waitFor(() => expect(putIn).toEqual(["I, ben", "I, anna"]));
  arrive();
  await vi.waitFor(() => expect(offers.mock.lastCall?.[0].message).toContain("cleo"));
  expect(putIn).toHaveLength(2);
  offers.mock.lastCall?.[0].actions?.[0]?.onClick?.();
  await vi.waitFor(() => expect(putIn.at(-1)).toBe("I, cleo"));
});

test("what was entered moves along to a window that knows of somebody before", async () => {
  const { browser, id, page, runtime } = await openPages();
  const users = new SiteUsers();
  users.noteSignIn(page.url, "ben");
  replaceMembers(runtime.passwordFill, { filling: { users } });
  const row = { url: `${page.url}\nanna`, scroll_y: 0, form_values: "[]" };
  vi.spyOn(runtime.db, "getAll").mockResolvedValue([row]);
  vi.spyOn(runtime.db, "writeTransaction").mockResolvedValue(undefined);
  const scripts = vi.spyOn(browser, "executeJS").mockResolvedValue(true);
  const offers = vi.spyOn(runtime.toast, "custom");
  const kept = { url: page.url, user: "anna", scrollY: 0, fields: [], focused: null };
  await takeOverPage(runtime, id, kept);
  expect(scripts).toHaveBeenCalled();
  expect(offers).not.toHaveBeenCalled();
});

test.each([
  ["has crashed", "onRendererCrashed", "crashed"],
  ["hangs", "onHangingChanged", "live"],
])(
  "a page that %s is brought back by a reload alone, with what was typed there",
  async (_, event, state) => {
    const { browser, calls, id, lifecycle, pageTab, runtime, tell } = await openPages();
    const row = { url: "https://a.test/", scroll_y: 0, form_values: "[]" };
    vi.spyOn(runtime.db, "getAll").mockResolvedValue([row]);
    const writes = vi.spyOn(runtime.db, "writeTransaction").mockResolvedValue(undefined);
    const page = { fields: [{ selector: "#name", value: "Anna" }] };
    const scripts = vi.spyOn(browser, "executeJS");
    scripts.mockResolvedValueOnce(true).mockResolvedValueOnce(page);
    tell(event, { tabId: id, isHanging: true });
    expect(lifecycle.getSubject(id)?.state).toBe(state);
    expect(await lifecycle.maybeRestore(id)).toBe(false);
    pageTab(0).reloadAfterPageError();
    await vi.waitFor(() => expect(calls.at(-1)).toBe("navigation.reload"));
    tell("onNavigated", { tabId: id, url: "https://a.test/", navigationGeneration: 2 });
    await vi.waitFor(() => expect(lifecycle.getSubject(id)?.state).toBe("live"));
    expect(scripts).toHaveBeenCalledTimes(3);
    // It may crash again at once.
    expect(writes).not.toHaveBeenCalled();
  },
);

test("a page that has something to lose stays until it is looked at, or moves on", async () => {
  const { answers, id, lifecycle, reasons, sample, say } = await openPages();
  lifecycle.setConfig({ ...lifecycle.activeConfig, discardIdleMs: 0 });
  say("media", { isActive: false });
  answers.set("page.asksBeforeLeaving", true);
  await lifecycle.tick();
  expect([lifecycle.getSubject(id)?.state, reasons()]).toEqual(["live", ["unsaved-changes"]]);
  say("media", { isActive: false }, true, 2);
  expect(reasons()).toEqual([]);
  Object.assign(sample, { hasPartner: true });
  await lifecycle.tick();
  expect(reasons()).toEqual(["unsaved-changes"]);
});

test("a page that is too busy to answer stays, and one that hangs goes", async () => {
  const { answers, id, lifecycle } = await openPages();
  lifecycle.setConfig({ ...lifecycle.activeConfig, discardIdleMs: 0 });
  answers.set("page.asksBeforeLeaving", null);
  await lifecycle.tick();
  const subject = lifecycle.getSubject(id);
  expect(subject?.state).toBe("live");
  const clock = vi.spyOn(Date, "now").mockReturnValue(Date.now() + 30_000);
  subject?.markVisible();
  await lifecycle.tick();
  expect(subject?.state).toBe("live");
  clock.mockReturnValue(Date.now() + 30_000);
  await lifecycle.tick();
  expect(subject?.state).toBe("suspended");
});
