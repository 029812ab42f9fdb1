// @vitest-environment happy-dom
import { mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import type { DownloadNews } from "#shared/types/browser-downloads.ts";
import { argumentsOf, servingShell } from "../testing.ts";
import { pagesOf } from "./testing.ts";

const anna = { id: "anna", email: "anna@example.com", addedAt: 1 };

/**
 * Given the result of an earlier call, it opens another window of the same shell; without one it
 * starts a new shell. `heard` keeps the order of starts and ends, and leaves progress out.
 */
async function openWindow(serving = servingShell()) {
  const opened = await serving.openWindow({ currentSpaceId: "home" });
  const { browser } = opened.tovane;
  const heard: [string, DownloadNews][] = [];
  browser.onDownloadStarted((news) => heard.push(["started", news]));
  browser.onDownloadDone((news) => heard.push(["done", news]));
  const pages = pagesOf(opened);
  const save = (tabId: string, name: string, text = name) =>
    serving.host.download(pages.viewOf(tabId).page, `https://a.example/${name}`, name, text);
  return { ...serving, ...opened, ...pages, browser, heard, save };
}

test("all windows of a user hear of a download, and one keeps it when the other closes", async () => {
  const first = await openWindow();
  const second = await openWindow(first);
  await first.tovane.accounts.add(anna, "secret");
  const others = await openWindow(first);
  // Ben has Anna's e-mail address, so only the id can keep the two users apart.
  await others.tovane.accounts.add({ ...anna, id: "ben" }, "secret");
  await second.tovane.accounts.add(anna, "secret");

  await first.open("a");
  const film = first.save("a", "film.mp4");
  await vi.waitFor(() => expect(second.heard).toHaveLength(1));
  // Both windows of the user hear of it, but only the one with the tab is told that the download
  // is its own.
  expect([first, second].map(({ heard }) => heard[0]?.[1].isOwn)).toEqual([true, false]);
  // The window closes while the download still runs. Its end must then reach the second window,
  // which takes over as the own one, with the tab and space ids kept from before.
  first.window.close();
  await film.end(true);
  await vi.waitFor(() => expect(second.heard).toHaveLength(2));
  const whole = { browserTabId: "a", spaceId: "home", state: "completed", isOwn: true };
  expect(second.heard[1]).toMatchObject(["done", whole]);
  expect(await second.browser.listDownloads()).toMatchObject([{ filename: "film.mp4" }]);
  expect([others.heard, await others.browser.listDownloads()]).toEqual([[], []]);
});

test("what an incognito page saves is known to its window alone", async () => {
  const window = await openWindow();
  // Nobody is signed in to either window, so by user alone both would hear of the download. Being
  // incognito is what limits it to the first.
  const other = await openWindow(window);
  await window.open("a", { partition: "incognito-a" });
  await window.save("a", "secret.txt").end(true);
  await vi.waitFor(() => expect(window.heard).toHaveLength(2));
  expect(window.heard[1]?.[1].incognito).toBe(true);
  expect([other.heard, await other.browser.listDownloads()]).toEqual([[], []]);
});

test("a file is read, moved to where the user wants it, and opened there", async () => {
  const { host, browser, open, save, heard } = await openWindow();
  await open("a");
  await save("a", "notes.txt", "Notes").end(true);
  await vi.waitFor(() => expect(heard).toHaveLength(2));
  const { downloadId = "", tempPath } = heard[1]?.[1] ?? {};
  const filePath = tempPath ?? "";
  expect(await browser.readDownloadFile({ tempPath: filePath })).toEqual({
    data: btoa("Notes"),
    size: 5,
  });
  // Only paths of known downloads can be read; another file on the disk is refused, not returned.
  await expect(browser.readDownloadFile({ tempPath: "/etc/passwd" })).rejects.toThrow(
    "No download",
  );

  // No answer is prepared for the dialog yet, so this counts as cancelled. Both proposals below
  // end in "notes.txt": the first name loses its "../", and the empty one gives way to the
  // download's own name.
  const asked = { downloadId, filename: "../notes.txt" };
  expect(await browser.saveDownloadToDevice(asked)).toEqual({ saved: false });
  await browser.saveDownloadToDevice({ downloadId, filename: "" });
  const folder = host.app.getPath("downloads");
  expect(filePath).toBe(join(folder, "notes.txt"));
  const proposed = argumentsOf(host, "save").map(([, options]) => Object(options).defaultPath);
  // Where it lies already, it would replace itself.
  const elsewhere = join(host.app.getPath("home"), "notes.txt");
  expect(proposed).toEqual([elsewhere, elsewhere]);

  const target = join(folder, "papers", "notes.txt");
  // The same target is chosen twice. The first attempt fails because the folder "papers" does not
  // exist, and the failure comes back as an answer, not as an exception. The file must survive
  // that for the second attempt to succeed.
  host.answers.save = [
    { canceled: false, filePath: target },
    { canceled: false, filePath: target },
  ];
  expect(await browser.saveDownloadToDevice(asked)).toEqual({
    saved: false,
    error: expect.stringContaining("ENOENT"),
  });
  mkdirSync(join(folder, "papers"));
  // A file already at the chosen place is replaced.
  writeFileSync(target, "Older notes");
  expect(await browser.saveDownloadToDevice(asked)).toEqual({ saved: true, savedPath: target });
  expect(readFileSync(target, "utf8")).toBe("Notes");
  // Asked for by its old path, the download opens at its new one, so the move has to be
  // remembered.
  expect(await browser.openDownloadFile({ filePath })).toBe(true);
  await browser.openDownloadsFolder();
  expect(argumentsOf(host, "openPath")).toEqual([[target], [folder]]);
  // Once the file is gone from there, opening answers false.
  rmSync(target);
  expect(await browser.openDownloadFile({ filePath })).toBe(false);
});
