// @vitest-environment happy-dom
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { servingShell } from "../testing.ts";

/** A machine on which these programs are installed, where Windows has those of one user. */
async function machineWith(...programs: string[]) {
  // Each machine has a folder of its own, which is removed when the test ends, whether it passed
  // or failed.
  const folder = mkdtempSync(join(tmpdir(), "browsers-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const opened = join(folder, "opened");
  const local = join(folder, "local");
  mkdirSync(local);
  // Each fake browser writes its first argument to a file. It writes beside it and then renames,
  // so the test can't read a half-written address. The mode makes the script executable.
  for (const program of programs) {
    // Here the whole rest of such a path is the name of one file.
    const script = `#!/bin/sh\necho "$1" > ${opened}.new && mv ${opened}.new ${opened}\n`;
    writeFileSync(`${local}/${program}`, script, { mode: 0o755 });
  }
  // The slash at the end makes a constant such as `vivaldi`, put after this variable, a file
  // directly in `local`.
  const { host, shell, openWindow } = servingShell({ variables: { LOCALAPPDATA: `${local}/` } });
  // The platform is changed before the window opens, so whatever its page asks for meets Windows
  // rules on any machine.
  Object.assign(shell.environment, { platform: "win32" });
  const { tovane } = await openWindow();
  const openExternal = vi.spyOn(host.system, "openExternal");
  return { host, tovane, opened, openExternal };
}

/**
 * On a POSIX system a backslash is an ordinary character in a file name, so these need no folders.
 */
const vivaldi = "\\Vivaldi\\Application\\vivaldi.exe";
const canary = "\\Google\\Chrome SxS\\Application\\chrome.exe";

test("the browser that was chosen opens the page on which it is paired", async () => {
  const { tovane, opened, openExternal } = await machineWith(vivaldi, canary);
  // Canary comes first although Vivaldi was given first: the order isn't that of installation
  // here.
  expect(await tovane.shell.detectBrowsers()).toEqual(["Chrome Canary", "Vivaldi"]);
  const pairing = { token: "a b", serverUrl: "http://localhost:8080", browserName: "Vivaldi" };
  expect(await tovane.shell.pairExtension(pairing)).toMatchObject({ browser: "Vivaldi" });
  const url = "http://127.0.0.1:8080/extension-pair?token=a+b&wsPort=8081";
  // The script runs in a process of its own. Until its file exists the read throws, and waitFor
  // tries again. The trim takes off the newline of echo.
  await vi.waitFor(() => expect(readFileSync(opened, "utf8").trim()).toBe(url));
  expect(openExternal).not.toHaveBeenCalled();
});

test("the system's own browser is paired where the program knows none", async () => {
  const { tovane, openExternal } = await machineWith();
  expect(await tovane.shell.detectBrowsers()).toEqual([]);
  const pair = (serverUrl: string) =>
    tovane.shell.pairExtension({
      token: "t",
      serverUrl,
      spaceName: "Home",
      browserName: "Browser",
    });
  expect(await pair("https://api.test")).toMatchObject({ success: true });
  await expect(pair("file:///etc")).rejects.toThrow("The service has no address.");
  // One call in all, so the refused file address was never opened. Without a port in the service's
  // address, no wsPort is expected.
  expect(openExternal.mock.calls).toEqual([["https://api.test/extension-pair?token=t&space=Home"]]);
});

test("an import counts the cookies that were stored", async () => {
  const { host, tovane } = await machineWith();
  const { cookies } = host.sessions.fromPartition("persist:space");
  const set = vi.spyOn(cookies, "set");
  const url = "https://a.example/";
  // The first has a file address and the second no name, so both are skipped; only the third is
  // stored.
  const given = [
    { url: "file:///a", name: "refused" },
    { url },
    { url, name: "kept", sameSite: "lax" as const },
  ];
  const result = await tovane.browserImport.importCookies("persist:space", given);
  expect(result).toEqual({ imported: 1, skipped: 2 });
  expect(set).toHaveBeenLastCalledWith(
    expect.objectContaining({ url, name: "kept", value: "", path: "/", sameSite: "lax" }),
  );

  // The first has the name, address and default path "/" of the stored cookie, so it is skipped
  // despite its other value. The second differs in path and counts as new.
  const changed = [
    { url, name: "kept", value: "older" },
    { url, name: "kept", path: "/inner" },
  ];
  // The scan must come first: had it stored anything, the import after it would find both cookies
  // there and skip two.
  for (const step of ["scanCookies", "importCookies"] as const) {
    const again = await tovane.browserImport[step]("persist:space", changed);
    expect(again).toEqual({ imported: 1, skipped: 1 });
  }
  // One cookie at "/" and one at "/inner".
  expect(await cookies.list()).toHaveLength(2);
});
