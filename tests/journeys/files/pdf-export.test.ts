/*
 * Exports a page of the drive as a PDF from the desktop app, with a shell script in place of the
 * system's file chooser. Each round first rewrites that script, then picks the menu command, so
 * the three rounds go through a cancelled choice, a path that can't be written and a good one. The
 * folder's listing from before the rounds is compared at the end, so a file left behind by a
 * failed round would show.
 */
import { existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { ask } from "#platform/service/test-requests.ts";
import { openFiles, row } from "../../helpers/page/drive-tab.ts";
import { panelsOf } from "../../helpers/page/panels.ts";
import { button } from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

const html = "<!doctype html><head><title>Report</title></head><script src='own.js'></script>";
const script = "document.title = 'Titled by a script'";

journey(
  "a page is saved as a PDF, or not at all",
  async ({ ownDesktop: desktop, ownService, expect }) => {
    await desktop.storeAccount();
    const { body } = await ask(ownService.url, "GET /dev/drive");
    writeFileSync(join(body[0].folder, "report.html"), html);
    writeFileSync(join(body[0].folder, "own.js"), script);
    const choose = (command: string) =>
      writeFileSync(join(desktop.folder, "bin", "zenity"), `#!/bin/sh\n${command}\n`, {
        mode: 0o755,
      });

    const page = await desktop.start();
    const panels = await panelsOf(page);
    await openFiles(page);
    await row(page, "report.html").click();
    const save = async () => {
      await button(page, "File actions").click();
      await desktop.chooseFromMenu("Download as PDF");
    };
    const files = readdirSync(desktop.folder);
    // A chooser that exits with 1 has been cancelled. Nothing on the page tells of that, so the
    // script leaves a file to prove that it ran.
    choose(`echo asked > "${desktop.folder}/asked"; exit 1`);
    await save();
    await expect.poll(() => existsSync(join(desktop.folder, "asked"))).toBe(true);

    // Nobody can create files in /proc, not even root, so this write fails whoever runs the
    // journey.
    choose("echo /proc/report.pdf");
    await save();
    await panels.getByText("/proc/report.pdf: no such file or directory").waitFor();

    const saved = join(desktop.folder, "report.pdf");
    choose(`echo "${saved}"`);
    await save();
    await panels.getByText("PDF saved").waitFor();
    // Chromium compresses the text itself.
    expect(readFileSync(saved, "latin1")).toContain("/Title (Titled by a script)");
    // A listing comes sorted by name here, so the expected names are sorted too after the two new
    // ones are added.
    expect(readdirSync(desktop.folder)).toEqual([...files, "asked", "report.pdf"].sort());
  },
);
