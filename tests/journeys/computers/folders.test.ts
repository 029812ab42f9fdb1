/*
 * Connects folders of the device to the drive, and checks that what happens on disk and what the
 * drive shows stay in step. The first journey edits a file in the program, lets files appear from
 * outside, and follows the same folder in a browser until the program quits. The second connects a
 * folder by dropping it and through the form for repositories. Where the system would ask for a
 * folder, chooseInDialogs has prepared the answer, so it must be called before the dialog opens.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import type { DesktopProgram } from "../../helpers/desktop-program.ts";
import { dropFiles, openDrive, row, tree } from "../../helpers/page/drive-tab.ts";
import { waitForSync } from "../../helpers/page/local-database.ts";
import { panelsOf } from "../../helpers/page/panels.ts";
import { signIn } from "../../helpers/page/sign-in.ts";
import { journey } from "../journey.ts";

const choose = async (page: Page, entry: string) => {
  await page.getByRole("button", { name: "More", exact: true }).click();
  // The button is in the page itself, but its menu is looked for among the panels.
  await (await panelsOf(page)).getByRole("menuitem", { name: entry }).click();
};

/** The user chooses this folder in each dialog of the system. */
function chooseInDialogs(desktop: DesktopProgram, folder: string) {
  const dialog = join(desktop.folder, "bin", "zenity");
  // A small script in place of the system's dialog program: it prints the path as if the user had
  // picked it. The mode makes it executable, without which it could not be started.
  writeFileSync(dialog, `#!/bin/sh\necho "${folder}"\n`, { mode: 0o755 });
}

journey(
  "a folder of this device is in the drive on all devices, for as long as this one is online",
  async ({ desktop, otherPage: browser, expect }) => {
    const folder = join(desktop.folder, "Plans");
    // Being recursive, this also makes "Plans" itself.
    mkdirSync(join(folder, "build"), { recursive: true });
    writeFileSync(join(folder, "first.txt"), "one");
    writeFileSync(join(folder, "build/todo.txt"), "");
    chooseInDialogs(desktop, folder);

    const email = await desktop.storeAccount();
    const program = await desktop.start();
    await waitForSync(program);
    await openDrive(program);
    await choose(program, "Connect local folder");
    await row(program, "Plans").click();
    await row(program, "first.txt").waitFor();
    await row(program, "build").click();
    await row(program, "todo.txt").click();
    await program.locator(".cm-content").click();
    await program.keyboard.type("Call Ben");
    await program.keyboard.press("ControlOrMeta+s");
    const todo = () => readFileSync(join(folder, "build/todo.txt"), "utf8");
    // The file is written some time after the keys are pressed, so it is read until the text is
    // there.
    await expect.poll(todo).toBe("Call Ben");
    // What tools write there is not followed, but there for who looks.
    await row(program, "build").click();
    writeFileSync(join(folder, "build/more.txt"), "");
    // The folder was closed before the file was written, and opening it reads it anew. By
    // contrast, second.txt further down has to appear without a click.
    await row(program, "build").click();
    await row(program, "more.txt").waitFor();
    await row(program, "build").click();

    await row(program, "Plans").click({ button: "right" });
    await desktop.chooseFromMenu("Show in folder");
    // Exactly one entry: the connected folder, opened once.
    await expect.poll(() => desktop.openedOutside).toEqual([folder]);

    await signIn(browser, { email });
    await openDrive(browser);
    await row(browser, "Plans").click();
    await row(browser, "first.txt").waitFor();

    writeFileSync(join(folder, "second.txt"), "two");
    for (const page of [program, browser]) await row(page, "second.txt").waitFor();

    await desktop.quit();
    // The browser keeps its drive open, and has to say that the folder's device is gone.
    await expect.poll(() => tree(browser).innerText()).toContain("offline");
  },
);

journey(
  "a folder can also be dropped, or chosen in the form for repositories",
  async ({ desktop }) => {
    const folder = join(desktop.folder, "Plans");
    mkdirSync(folder);
    writeFileSync(join(folder, "first.txt"), "one");
    await desktop.storeAccount();
    const program = await desktop.start();
    await waitForSync(program);
    await openDrive(program);
    // Dropping alone connects nothing yet; the button in the panel confirms it.
    await dropFiles(program, row(program, "Files"), folder);
    const panels = await panelsOf(program);
    await panels.getByRole("button", { name: "Connect folder" }).click();
    await row(program, "Plans").click();
    await row(program, "first.txt").waitFor();

    chooseInDialogs(desktop, folder);
    await choose(program, "Connect git repo");
    await panels.getByRole("button", { name: "Local", exact: true }).click();
    await panels.getByRole("button", { name: "Choose…" }).click();
    await panels.getByRole("button", { name: "Connect", exact: true }).click();
    // The same folder is connected a second time, and a number keeps the two names apart.
    await row(program, "Plans (2)").waitFor();
  },
);
