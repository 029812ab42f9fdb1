// @vitest-environment happy-dom
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { argumentsOf, servingShell } from "../testing.ts";
import { defaultPdfName } from "./pdf-export.ts";

/**
 * The folder is the home of the test's host, where the tests place their files.
 */
async function open() {
  const { host, openWindow } = servingShell();
  const { tovane } = await openWindow();
  const folder = host.app.getPath("home");
  return { host, folder, htmlToPdf: tovane.export.htmlToPdf };
}

test("a document is saved where the user chooses, over what lies there", async () => {
  const { host, folder, htmlToPdf } = await open();
  const savedPath = join(folder, "report.pdf");
  writeFileSync(savedPath, "old");
  // Answers for the save dialog are queued here beforehand, one for each time it is shown.
  host.answers.save = [{ canceled: false, filePath: savedPath }];
  expect(await htmlToPdf({ html: "<p>Hi</p>", fileName: "a/report.html" })).toEqual({
    saved: true,
    savedPath,
  });
  // The old text is gone: the file now starts as a PDF does.
  expect(readFileSync(savedPath, "utf8")).toMatch(/^%PDF/);
  // The slash in "a/report.html" becomes a hyphen, so the offered name can't lead into another
  // folder.
  expect(argumentsOf(host, "save")).toMatchObject([
    [{}, { defaultPath: join(host.app.getPath("downloads"), "a-report.pdf") }],
  ]);
});

test("without a place or a document nothing is printed", async () => {
  const { host, htmlToPdf } = await open();
  const canceled = { saved: false, canceled: true };
  // An empty document ends before the dialog, hence no save call. The next one reaches the dialog,
  // for which no answer was queued, and ends as canceled before printing.
  expect(await htmlToPdf({ html: "" })).toEqual(canceled);
  expect(argumentsOf(host, "save")).toEqual([]);
  expect(await htmlToPdf({ html: "<p>Hi</p>" })).toEqual(canceled);
  expect(argumentsOf(host, "printToPdf")).toEqual([]);
});

test("what can't be printed or written leaves the old file, and says why", async () => {
  const { host, folder, htmlToPdf } = await open();
  const filePath = join(folder, "report.pdf");
  writeFileSync(filePath, "old");
  const place = { canceled: false, filePath };
  // Listed after the old file was written and before any export, so a leftover temporary file
  // would show up in the last comparison.
  const files = readdirSync(folder);
  // The second place lies in a folder that doesn't exist, so writing fails there.
  host.answers.save = [place, { canceled: false, filePath: join(folder, "gone", "a.pdf") }];
  // Only the first print fails. The second succeeds, so its export gets as far as the disk.
  vi.spyOn(host.system, "printToPdf").mockRejectedValueOnce(new Error("not ready"));
  expect(await htmlToPdf({ html: "<p>Hi</p>" })).toEqual({ saved: false, error: "not ready" });
  // The message names the path that was chosen, not the temporary file beside it.
  expect(await htmlToPdf({ html: "<p>Hi</p>" })).toEqual({
    saved: false,
    error: `${join(folder, "gone", "a.pdf")}: no such file or directory`,
  });
  expect([readFileSync(filePath, "utf8"), readdirSync(folder)]).toEqual(["old", files]);
});

test.each([
  ["report.html", "report.pdf"],
  ["slides.htm", "slides.pdf"],
  ["Report.HTML", "Report.pdf"],
  ["notes.txt", "notes.txt"],
  ["a/b\\c.html", "a-b-c.pdf"],
  ["a//b.html", "a-b.pdf"],
  ["", "document.pdf"],
])("%j is offered as %s", (name, expected) => {
  // A run of separators gives one hyphen, an ending other than htm or html stays, and an empty
  // name falls back to the default.
  expect(defaultPdfName(name)).toBe(expected);
});
