/*
 * Runs the debug server on a shell from servingShell and talks to it over real HTTP. The serve
 * helper starts the server, waits until it listens and hands back an ask function that returns
 * status and raw body, so the tests compare exact text. Window and page behaviour is steered
 * through the host, whose script answer stands for what a page would return. The last test starts
 * the server by itself, because there listening has to fail.
 */
import { readFileSync, statSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test, vi } from "vitest";
import { matchPatterns } from "#shared/url/match-pattern.ts";
import { extensionHooks } from "../extensions/extension-hooks.ts";
import { printedLines, servingShell } from "../testing.ts";
import { startDebugServer } from "./debug-server.ts";

/**
 * Each call registers its own clean-up, so a test need not close the server or restore the
 * console.
 */
async function serve(variables?: Record<string, string>) {
  const said = vi.spyOn(console, "info").mockReturnValue();
  onTestFinished(() => said.mockRestore());
  const serving = servingShell({ variables });
  const server = startDebugServer(serving.shell);
  onTestFinished(() => server.close().catch(() => {}));
  // The server logs once it listens. Before that, server.port is still the asked port and a fetch
  // could come too early.
  await vi.waitFor(() => expect(said).toHaveBeenCalled());
  // The default token applies only when none is given; an empty one sends no header at all.
  // Likewise an empty body still makes a POST, and only a missing one makes a GET.
  const ask = async (path: string, { body, token = server.token }: Asked = {}) => {
    // The two spaces are accepted, since the header may have any run of white space after
    // "bearer".
    const headers = token ? { authorization: `bearer  ${token}` } : undefined;
    const method = body === undefined ? "GET" : "POST";
    const answer = await fetch(`http://127.0.0.1:${server.port}${path}`, { method, headers, body });
    return [answer.status, await answer.text()] as const;
  };
  return { ...serving, server, ask, said: () => String(said.mock.calls) };
}

interface Asked {
  body?: string;
  token?: string;
}

test("only who can read the token's file learns anything", async () => {
  const { server, ask, said } = await serve();
  expect(readFileSync(server.tokenPath, "utf8")).toBe(server.token);
  expect(server.token).toMatch(/^[0-9a-f]{64}$/);
  // The mask drops the file type bits and leaves the permissions: read and write for the owner
  // alone.
  expect(statSync(server.tokenPath).mode & 0o777).toBe(0o600);
  expect(said()).not.toContain(server.token);
  expect(await ask("/health", { token: "" })).toEqual([
    200,
    '{"ok":true,"env":"local","windowCount":0}',
  ]);
  // These take different ways to a refusal: no header, a wrong length, and the right length of 64
  // with other content.
  for (const token of ["", "short", "0".repeat(64)]) {
    // The unknown path gives 401 and not 404, because the token is checked before the route.
    for (const path of ["/state", "/browser", "/nothing"]) {
      expect(await ask(path, { token })).toEqual([401, '{"error":"unauthorized"}']);
    }
    const sent = await ask("/eval", { body: '{"code":"1"}', token });
    expect(sent[0]).toBe(401);
  }
});

test("extensions are kept from its port, by whatever name, and from where the pages of the program come from", async () => {
  const { server, shell } = await serve({ ELECTRON_DEBUG_PORT: "9333", DEV_SERVER_PORT: "4681" });
  const own = [
    `127.0.0.1:${server.port}`,
    `any.example:${server.port}`,
    "[::1]:9333",
    // The program may come from the service's port or from the next one.
    "127.0.0.1:4680",
    "localhost:4681",
    "127.0.0.1:4681",
    "[::1]:4681",
    "samples.localhost:4681",
  ];
  // These must stay reachable: the dev ports are closed for certain hosts only, so any.example is
  // open on 4681 though it is closed on the server's own port.
  const others = ["127.0.0.1", "localhost:3000", "one.localhost:4680", "any.example:4681"];
  const closed = matchPatterns(extensionHooks(shell).ownServers);
  // The filter keeps the order, so one comparison shows that each own address matches and none of
  // the others does.
  expect([...own, ...others].filter((host) => closed.test(`http://${host}/state`))).toEqual(own);
});

test("runs code in the page of the window that is named, or of the one in front", async () => {
  const { host, shell, ask } = await serve();
  const run = (request: object) => ask("/eval", { body: JSON.stringify(request) });
  expect(await run({ code: "1" })).toEqual([500, '{"error":"No shell windows open"}']);
  const [first, second] = [shell.openWindow(), shell.openWindow()];
  // Brings the second window to the front, so a request without an id goes there and not to the
  // first.
  second.window.show();
  const ran: unknown[] = [];
  host.answers.script = (page, code) => {
    if (code === "throw") throw new Error("Broken");
    ran.push([page === first.window.page ? "first" : "second", code]);
    return code === "nothing" ? undefined : 2;
  };
  expect(await run({ code: "1 + 1" })).toEqual([200, '{"result":2}']);
  // The page answered undefined, which JSON leaves out of the object, so the reply is "{}" with
  // status 200.
  expect(await run({ code: "nothing", windowId: first.id })).toEqual([200, "{}"]);
  expect(ran).toEqual([
    ["second", "1 + 1"],
    ["first", "nothing"],
  ]);
  expect(await run({ code: "throw" })).toEqual([500, '{"error":"Broken"}']);
  expect(await run({ code: "1", windowId: "x" })).toEqual([
    500,
    JSON.stringify({ error: 'No window with id "x"' }),
  ]);
  // Valid JSON without usable code, and an empty body, are told apart from the broken JSON below.
  for (const body of ["", "{}", '{"code":"  "}', "[1]"]) {
    expect(await ask("/eval", { body })).toEqual([400, '{"error":"code required"}']);
  }
  expect(await ask("/eval", { body: "{" })).toEqual([400, '{"error":"invalid json"}']);
  // Without a body this is a GET, and "/eval" is a route for POST only.
  expect(await ask("/eval")).toEqual([404, '{"error":"not found"}']);
});

test("tells what lies above a window's page", async () => {
  const { host, shell, ask } = await serve();
  const shellWindow = shell.openWindow();
  const { id, window } = shellWindow;
  window.show();
  const page = { role: "guest" };
  const [tab, other] = [
    host.windows.createView(window, page),
    host.windows.createView(window, page),
  ];
  // Only this view is attached under a tab's name, so the second one is reported as "other".
  shellWindow.browserTabs.attachView("tab-1", tab);
  for (const view of [tab, other]) shellWindow.addContentChild(view);
  const [status, body] = await ask(`/zorder?windowId=${id}`);
  expect(status).toBe(200);
  const { stack, total, ...order } = JSON.parse(body);
  expect(order).toEqual({ windowId: id, activeBrowserTabId: null, hostOpenPanels: null });
  const roles = stack.map(({ role }: { role: string }) => role);
  expect(roles).toHaveLength(total);
  expect(roles).toEqual(expect.arrayContaining(["browser-tab:tab-1", "other"]));
  // Exactly one entry is marked as top, and it is the last: the stack runs from bottom to top.
  expect(stack.filter(({ top }: { top: boolean }) => top)).toEqual([stack.at(-1)]);
});

test("a port that is taken costs the program nothing but the server", async () => {
  const taken = createServer().listen(0, "127.0.0.1");
  onTestFinished(() => void taken.close());
  await vi.waitFor(() => expect(taken.address()).not.toBeNull());
  const { port } = taken.address() as AddressInfo;
  const lines = printedLines();
  const { shell } = servingShell({ variables: { TOVANE_DEBUG_SERVER_PORT: String(port) } });
  const { tokenPath, token } = startDebugServer(shell);
  await vi.waitFor(() =>
    expect(lines.join()).toMatch(`[debug-server] failed to listen on ${port}: `),
  );
  // The token file is written before the server tries to listen, so it is there even when that
  // fails.
  expect(readFileSync(tokenPath, "utf8")).toBe(token);
  const { shell: other } = servingShell({ variables: { TOVANE_DEBUG_SERVER_PORT: "x" } });
  // "x" becomes NaN, which is refused at once by a throw, while a taken port is only logged later.
  expect(() => startDebugServer(other)).toThrow("Invalid debug server port: x");
});
