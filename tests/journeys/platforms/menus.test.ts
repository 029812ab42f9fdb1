/*
 * Drives the desktop program through its native context menus and reads the effects back from the
 * page. The first journey uses the clipboard as its thread: what one menu entry cuts or copies, a
 * later Paste must bring back into the message box. It ends with a picture saved through a
 * scripted file dialog. The second repeats the editing entries inside an HTML file previewed in
 * nested frames, then checks that a program shortcut pressed there moves the typing elsewhere.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { ask } from "#platform/service/test-requests.ts";
import { openFiles, row } from "../../helpers/page/drive-tab.ts";
import { panelsOf } from "../../helpers/page/panels.ts";
import { attachFiles, drawnPicture, readyChips } from "../../helpers/page/pictures.ts";
import {
  editorOf,
  emptyThread,
  messageBox,
  play,
  textIn,
  transcript,
} from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

journey(
  "a right click edits a text, copies a link and saves a picture",
  async ({ desktop, expect }) => {
    await desktop.storeAccount();
    const page = await desktop.start();
    await emptyThread(page).waitFor();
    const box = messageBox(page);
    await editorOf(box).fill("Twice ");
    // Opens the menu anew for each entry and picks them in order, so a repeated entry acts twice.
    const choose = async (...entries: string[]) => {
      for (const entry of entries) {
        await box.click({ button: "right" });
        await desktop.chooseFromMenu(entry);
      }
    };
    // Cut leaves "Twice " on the clipboard, and the two pastes below turn the emptied box into
    // "Twice Twice ".
    await choose("Select all", "Cut");
    await expect.poll(() => textIn(box)).toBe("");
    await choose("Paste", "Paste");
    await expect.poll(() => textIn(box)).toBe("Twice Twice ");
    await choose("Undo");
    // How much one Undo takes back is left open, so a single paste or both may go; Redo must then
    // restore the full text.
    await expect.poll(() => textIn(box)).not.toBe("Twice Twice ");
    await choose("Redo");
    await expect.poll(() => textIn(box)).toBe("Twice Twice ");
    await box.fill("");

    await play(page, { text: "See [this](https://web.example/there)." });
    await transcript(page).getByRole("link", { name: "this" }).last().click({ button: "right" });
    await desktop.chooseFromMenu("Copy link address");
    await box.click();
    await choose("Paste");
    await expect.poll(() => textIn(box)).toBe("https://web.example/there");

    const saved = join(desktop.folder, "saved.png");
    // The script takes the place of the dialog program: it writes its arguments to saved.png.asked
    // and prints the path of saved.png as the user's choice.
    const dialog = `#!/bin/sh\necho "$@" > "${saved}.asked"\necho "${saved}"\n`;
    writeFileSync(join(desktop.folder, "bin", "zenity"), dialog, { mode: 0o755 });
    const picture = await drawnPicture(page, "tiles.png", 60, 40);
    await attachFiles(page, [picture]);
    await readyChips(page).locator("img").click({ button: "right" });
    await desktop.chooseFromMenu("Save image as…");
    // Reading throws until the file exists, and the poll then tries again; the bytes must equal
    // those of the attached picture.
    await expect.poll(() => readFileSync(saved).equals(picture.buffer)).toBe(true);
    expect(readFileSync(`${saved}.asked`, "utf8")).toContain("/tiles.png");
    expect(desktop.openedOutside).toEqual([]);
  },
);

journey(
  "the program's keys and menus act in a previewed page too, and once",
  async ({ ownDesktop: desktop, ownService, expect }) => {
    await desktop.storeAccount();
    const { body } = await ask(ownService.url, "GET /dev/drive");
    writeFileSync(
      join(body[0].folder, "page.html"),
      "<input autofocus><script>onkeydown = ({ key }) => { document.title += key }</script>",
    );
    const page = await desktop.start();
    await openFiles(page);
    await row(page, "page.html").click();
    // The preview is a frame within a frame, so the text field is reached through two content
    // frames.
    const frame = page.locator("iframe[title*='page.html']").contentFrame();
    const field = frame.locator("iframe").contentFrame().getByRole("textbox");
    await field.click();
    await page.keyboard.type("typed");
    const choose = async (entry: string) => {
      await field.click({ button: "right" });
      await desktop.chooseFromMenu(entry);
    };
    await choose("Select all");
    // Returns the selected part of the value: with all of "typed" selected, the range 0 to 5 gives
    // the whole word.
    const selected = () =>
      field.evaluate((input: HTMLInputElement) =>
        input.value.slice(input.selectionStart ?? 0, input.selectionEnd ?? 0),
      );
    await expect.poll(selected).toBe("typed");
    await choose("Cut");
    await expect.poll(() => field.inputValue()).toBe("");
    // One Paste adds the word once per round; an entry that acted twice would already give
    // "typedtyped" in the first.
    for (const text of ["typed", "typedtyped"]) {
      await choose("Paste");
      await expect.poll(() => field.inputValue()).toBe(text);
    }
    await page.keyboard.press("Control+k");
    const palette = (await panelsOf(page)).getByRole("dialog").getByRole("combobox");
    await palette.pressSequentially("settings");
    await expect.poll(() => palette.inputValue()).toBe("settings");
    // The letters of "settings" went to the palette, so the field in the preview must be
    // unchanged.
    expect(await field.inputValue()).toBe("typedtyped");
  },
);
