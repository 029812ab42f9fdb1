import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { bundleExtensionRuntime } from "#platform/extension-runtime/bundle.ts";
import { linksSentBy, printedLines, settle, testShell } from "../testing.ts";
import { ExtensionRuntime } from "./extension-runtime.ts";
import { servePageFolder } from "./schemes.ts";
import { startShell } from "./start-shell.ts";

const resourcesPath = mkdtempSync(join(tmpdir(), "resources-"));

beforeAll(() => bundleExtensionRuntime(join(resourcesPath, "packages/extension-runtime")));
afterAll(() => rmSync(resourcesPath, { recursive: true }));

async function start(options: Parameters<typeof testShell>[0] = {}) {
  const onExit = vi.fn();
  const { host, shell } = testShell({ resourcesPath, onExit, ...options });
  await startShell(shell);
  await settle();
  return { host, shell, onExit };
}

test("opens one hidden window, hands it the link of the start, and ends with the last window", async () => {
  const { host, shell, onExit } = await start({ argv: ["node", "main", "https://web.example/"] });
  const [first] = shell.registry.getAll();
  expect(first?.id).toBe("first");
  expect(first?.window.page.getURL()).toBe("http://localhost:5173/index.html");
  expect(linksSentBy(host)).toEqual(["https://web.example/"]);
  expect(host.app.getPath("userData")).toMatch(/\.config\/Tovane \(Local\)$/);
  first?.reveal();
  await settle();
  expect(await host.app.isDefaultProtocolClient("tovane-local")).toBe(true);

  const second = shell.openWindow();
  first?.close();
  expect(onExit).not.toHaveBeenCalled();
  second.window.close();
  expect(onExit).toHaveBeenCalledWith(0);
});

test("a second start opens nothing: the first takes its link, or just comes forward", async () => {
  const { host, shell } = await start();
  const variables = { ELECTRON_USER_DATA_DIR: host.app.getPath("userData") };
  const window = shell.registry.getFocusedWindow();
  for (const argv of [["tovane-local://settings"], []]) {
    window?.minimize();
    const second = await start({ variables, argv });
    expect(second.onExit).toHaveBeenCalledWith(0);
    expect(second.host.app.isReady()).toBe(false);
    expect([window?.isMinimized(), window?.isFocused()]).toEqual([false, true]);
  }
  expect(linksSentBy(host)).toEqual(["tovane-local://settings"]);

  const install = await start({ variables, argv: ["--install-daemon", "tovane-local://x"] });
  expect(install.onExit.mock.calls).toEqual([[0]]);
  expect(install.host.app.isReady()).toBe(false);
  expect(install.host.windows.all()).toEqual([]);
  expect(linksSentBy(host)).toHaveLength(1);
});

test("a link goes to the window used last of those where somebody is signed in", async () => {
  const { host, shell } = await start();
  const variables = { ELECTRON_USER_DATA_DIR: host.app.getPath("userData") };
  const [older, last, signedOut] = [1, 2, 3].map(() => shell.openWindow().window);
  await settle();
  for (const window of [older, last]) if (window) shell.signedInPages.note(window.page, true);
  for (const window of [older, last, signedOut]) window?.focus();
  await start({ variables, argv: ["tovane-local://settings"] });
  expect(host.windows.focused()).toBe(last);
});

test.each([
  { error: null, file: "status.json", code: 0 },
  { error: "No room", file: "status.json", code: 1 },
  { error: null, file: "missing/status.json", code: 1 },
])("an installation that ends with $error has the code $code", async ({ error, file, code }) => {
  const said = vi.spyOn(process.stderr, "write").mockReturnValue(true);
  onTestFinished(() => said.mockRestore());
  const folder = mkdtempSync(join(tmpdir(), "status-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const path = join(folder, file);
  const { onExit } = await start({
    argv: ["--install-daemon", "--status-file", path, "--token", "t"],
    runDevice: async (_, task) => (task === "install" ? error : "Another task"),
  });
  expect(onExit.mock.calls).toEqual([[code]]);
  expect(said).toHaveBeenCalledTimes(code);
  if (file.includes("/")) return;
  expect(JSON.parse(readFileSync(path, "utf8"))).toEqual({ ok: !error, error, token: "t" });
});

test("stops without an extension runtime; with one, its errors reach the pages", async () => {
  const missing = start({ resourcesPath: "/nowhere" });
  await expect(missing).rejects.toThrow("The extension runtime is not in /nowhere");

  const lines = printedLines();
  const { host, shell } = await start();
  const { variables } = shell.environment;
  expect(JSON.parse(variables.TOVANE_CHROME_API_CONTRACT ?? "")).toMatchObject({ runtime: null });
  expect(variables.TOVANE_ELECTRON_IPC_CLIENT_INSTALL_SOURCE).toMatch(/^function installChrome/);
  const { log } = await new ExtensionRuntime(host.app).load("logger");
  log({ level: "info", source: "tabs", message: "Quiet" });
  log({ level: "error", source: "tabs", message: "Broken", err: { message: "Why" } });
  expect(lines).toEqual([expect.stringMatching(/^\[ext-runtime:error:tabs\] Broken/)]);
  expect(host.calls.findLast(({ name }) => name === "send")?.args).toEqual([
    "tovane:runtime-error",
    { source: "tabs", message: "Broken", err: { name: "Error", message: "Why", stack: null } },
  ]);
});

test.for<[url: string, status: number]>([
  ["app://tovane/?boot=1", 200],
  ["app://other/index.html", 404],
  ["app://tovane/missing.js", 404],
  ["app://tovane/..%2Fdist-secret", 404],
  ["app://tovane/%E0", 404],
])("the scheme of a packaged build answers %s with %i", async ([url, status]) => {
  const folder = join(testShell().host.app.getPath("home"), "dist");
  mkdirSync(folder, { recursive: true });
  for (const file of [join(folder, "index.html"), `${folder}-secret`]) writeFileSync(file, "Text");
  const answer = await servePageFolder(folder)({ url });
  expect([answer.status, await answer.text()]).toEqual([status, status === 200 ? "Text" : ""]);
});
