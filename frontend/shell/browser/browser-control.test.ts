// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { browserProfileIds } from "#shared/sync/browser-profile-id.ts";
import type { EngineTabStatus } from "#shared/types/browser-engine.ts";
import type { BrowserProcedure } from "#shared/types/browser-procedures.ts";
import { findBrowserMethod } from "#shared/types/computer-line.ts";
import { servingShell, settle } from "../testing.ts";
import { pagesOf } from "./testing.ts";

async function openWindow(serving = servingShell(), currentSpaceId = "home") {
  const opened = await serving.openWindow({ currentSpaceId });
  return { ...serving, ...opened, ...pagesOf(opened) };
}

test("a client reaches the procedures by their names, and nothing else", async () => {
  const { tovane, open, run, identityOf } = await openWindow();
  const { engineInvoke, productInvoke } = tovane.browser;
  for (const method of ["browser.eval", "browser.product.tab.move", "toString"])
    await expect(engineInvoke(method)).rejects.toThrow(
      `Unsupported browser engine method: ${method}`,
    );
  await expect(productInvoke("browser.engine.lifecycle.list")).rejects.toThrow("product method");
  await open("a");
  for (const field of ["sessionId", "navigationGeneration"])
    await expect(
      engineInvoke("browser.engine.lifecycle.show", { ...identityOf("a"), [field]: undefined }),
    ).rejects.toThrow(`${field} is required`);

  const url = "https://b.example/";
  expect(await run("navigation.navigate", "a", { url })).toMatchObject({ value: { url } });
  expect(await run("navigation.back", "a")).toMatchObject({ value: { canGoForward: true } });
  const { value } = (await run("capture.screenshot", "a")) as { value?: unknown };
  const bytes = { __tovaneRpcBytes: expect.stringMatching(/^iVBOR/) };
  expect(value).toEqual({ bytes, width: expect.any(Number), height: expect.any(Number) });
  expect(await run("page.setAudioMuted", "a", { muted: true })).toMatchObject({ ok: true });
});

test.each<[why: string, ends: string]>([
  ["The operation was cancelled", "operation.cancel"],
  ["The tab was led to another page", "navigation.reload"],
  ["The tab has been closed", "lifecycle.destroy"],
])("what is under way on a tab ends with: %s", async (message, ends) => {
  const { host, identityOf, open, run, tovane } = await openWindow();
  await open("a");
  host.answers.script = () => new Promise(() => {});
  const params = { ...identityOf("a"), input: { script: "busy()" } };
  const hanging = tovane.browser.engineInvoke("browser.engine.page.runScript", params);
  await settle();
  await tovane.browser.engineInvoke(`browser.engine.${ends}`, { ...params, input: undefined });
  expect(await hanging).toEqual({ ok: false, code: "cancelled", message });
  expect(await run("lifecycle.status", "none")).toMatchObject({ code: "tab_not_found" });
});

test("only the program of this device raises the window of a page", async () => {
  const { shell, window, identityOf, open, run } = await openWindow();
  await open("a");
  window.show();
  window.blur();
  await run("lifecycle.focus", "a");
  expect(window.isFocused()).toBe(false);
  await shell.daemon.localMethods.get("browser.engine.lifecycle.focus")?.(identityOf("a"));
  expect(window.isFocused()).toBe(true);
});

test("the program of this device opens a page in a window of its user, which shows the space", async () => {
  const serving = servingShell();
  const { shell } = serving;
  const open = (userId: string, currentSpaceId = "home") =>
    serving.openWindow({ userId, currentSpaceId });
  const [{ id }, bens] = [await open("anna"), await open("ben"), await open("cleo", "work")];
  const ask = (method: BrowserProcedure, userId: string, params: object) => {
    const { profileId, sessionId } = browserProfileIds(userId, shell.deviceId, "home");
    const names = { browserTabId: userId, operationId: "o", navigationGeneration: 0 };
    return shell.daemon.localMethods.get(method)?.({ ...names, profileId, sessionId, ...params });
  };
  const tab = { spaceId: "home", partition: "persist:p" };
  const prepared = { value: { browserWindowId: bens.id } };
  expect(await ask("browser.product.tab.prepare", "ben", { input: tab })).toMatchObject(prepared);
  const url = "https://a.example/";
  const created = { ok: true, value: { url } };
  expect(await ask("browser.engine.lifecycle.create", "ben", { input: { url } })).toMatchObject(
    created,
  );

  for (const [userId, params, error] of [
    ["cleo", tab, "No window of this user shows the space"],
    ["anna", { ...tab, browserWindowId: "x" }, "Browser window x not found"],
    ["anna", { ...tab, spaceId: "" }, "spaceId is required"],
    ["anna", { ...tab, partition: "", browserWindowId: id }, "partition is required"],
  ] as const)
    await expect(async () => ask("browser.product.tab.prepare", userId, params)).rejects.toThrow(
      error,
    );
});

test("the program of this device learns which pages and spaces the windows show", async () => {
  const { shell, identityOf, open } = await openWindow();
  await open("a");
  await open("secret", { partition: "incognito-1" });
  const find = (wanted: object) =>
    shell.daemon.localMethods.get(findBrowserMethod)?.({ ...wanted });
  const wanted = [
    { browserTabId: "a" },
    { browserTabId: "b", spaceId: "home" },
    { browserTabId: "secret" },
    { browserTabId: "a", spaceId: "x" },
    {},
  ];
  expect(wanted.map(find)).toEqual(["tab", "space", null, null, null]);

  const list = async (params: object) => {
    const listed = await shell.daemon.localMethods.get("browser.engine.lifecycle.list")?.({
      ...params,
    });
    return (listed as { value: EngineTabStatus[] }).value.map(({ browserTabId }) => browserTabId);
  };
  expect([await list({}), await list({ spaceId: "x" })]).toEqual([["a"], []]);
  const show = shell.daemon.localMethods.get("browser.engine.lifecycle.show");
  expect(await show?.({ ...identityOf("a"), spaceId: "x" })).toMatchObject({ ok: false });
});

test("a page knows whether the agent has used it last, and so does the tab that this opens", async () => {
  const { host, id, identityOf, open, run, tovane, viewOf } = await openWindow();
  await open("a");
  const { page } = viewOf("a");
  const requested = vi.fn();
  tovane.browser.onNewTabRequested(requested);
  const press = async (isByAgent: boolean) => {
    const names = { ...identityOf("a"), navigationGeneration: 1, isByAgent };
    const request = { ...names, input: { keys: ["Enter"] } };
    await tovane.browser.engineInvoke("browser.engine.page.pressKeys", request);
    const isAutomated = page.isAutomated();
    const url = "https://b.example/";
    host.askForWindow(page, { url, isPressed: true, isAutomated, disposition: "new-window" });
    return requested.mock.lastCall?.[0].isByAgent;
  };
  expect([await press(true), await press(false)]).toEqual([true, false]);
  const tab = { ...identityOf("b"), spaceId: "home", browserWindowId: id };
  await tovane.browser.productInvoke("browser.product.tab.prepare", tab);
  await run("lifecycle.create", "b", { isByAgent: true });
  expect(viewOf("b").page.isAutomated()).toBe(true);
});

test("the agent finds none of the program's own pages, though the user has them open", async () => {
  const serving = servingShell({ variables: { DEV_SERVER_PORT: "4681" } });
  const { host, shell, identityOf, open, run, tovane, viewOf } = await openWindow(serving);
  const url = "http://127.0.0.1:4681/dev/inbox";
  await open("own", { url });
  await open("site", { url: "http://one.localhost:4681/" });
  const { localMethods } = shell.daemon;
  const ask = (operation: string, tabId: string, input?: object) => {
    const params = { ...identityOf(tabId), input, isByAgent: true };
    const method = `browser.engine.${operation}`;
    return Promise.all([
      tovane.browser.engineInvoke(method, params),
      localMethods.get(method)?.(params),
    ]);
  };
  const listed = { ok: true, value: [expect.objectContaining({ browserTabId: "site" })] };
  expect(await ask("lifecycle.list", "")).toMatchObject([listed, listed]);
  const none = { ok: false, code: "tab_not_found" };
  expect(await ask("capture.screenshot", "own")).toMatchObject([none, none]);
  for (const port of [4680, 4681]) {
    const input = { url: `http://127.0.0.1:${port}/dev/inbox` };
    expect(await ask("navigation.navigate", "site", input)).toMatchObject([none, none]);
  }
  expect(await run("lifecycle.status", "site")).toMatchObject({
    value: { navigationGeneration: 1 },
  });

  const read = () => ask("page.runScript", "site", { script: "read()" });
  host.answers.script = () => "Welcome";
  expect(await read()).toMatchObject([{ value: "Welcome" }, { value: "Welcome" }]);
  host.answers.script = async () => {
    await viewOf("site").page.loadURL(url);
    return "123456";
  };
  expect(await read()).toMatchObject([none, none]);
  expect(await run("capture.screenshot", "own")).toMatchObject({ ok: true });
});

test("a page that is moved by name is told to both windows", async () => {
  const serving = servingShell();
  const [first, second] = [await openWindow(serving), await openWindow(serving, "work")];
  const heard = vi.fn();
  first.tovane.browser.onTabDetached(({ tabId }) => heard("gone", tabId));
  second.tovane.browser.onTabAttached(({ tabId }) => heard("come", tabId));
  await first.open("a");
  const params = { ...first.identityOf("a"), input: { browserWindowId: second.id } };
  await first.tovane.browser.productInvoke("browser.product.tab.move", params);
  await first.tovane.browser.productInvoke("browser.product.tab.move", params);
  expect(heard.mock.calls).toEqual([
    ["gone", "a"],
    ["come", "a"],
  ]);
});
