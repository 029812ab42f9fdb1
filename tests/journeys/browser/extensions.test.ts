/*
 * Tries the extension toolbar and the tab switcher on the samples of the gallery, without starting
 * the desktop app. The toolbar is set to fixed widths and its buttons are read back by label. The
 * switcher is judged by the log of the gallery, which records the actions it reports.
 */
import { journey } from "../journey.ts";

// All of them: the switcher's samples lie among those of every panel.
journey.override({ gallerySections: [] });

journey(
  "extensions have buttons as far as there is room, and a menu of all",
  async ({ gallery, expect }) => {
    const section = gallery.getByRole("region", { name: "Extensions", exact: true });
    const toolbar = section.locator("[data-browser-toolbar]");
    const buttons = () =>
      toolbar.getByRole("button").evaluateAll((all) => all.map((one) => one.ariaLabel));
    const resize = (width: number) =>
      toolbar.evaluate((element, to) => {
        element.style.width = `${to}px`;
      }, width);

    await resize(400);
    // At 400 pixels two extensions fit beside the menu button, and their order counts too. At 600
    // pixels there are six buttons in all.
    await expect.poll(buttons).toEqual(["Read aloud", "Dictionary", "Extensions"]);
    await resize(600);
    await expect.poll(buttons).toHaveLength(6);

    const button = toolbar.getByRole("button", { name: "Extensions" });
    const menu = gallery.getByRole("dialog", { name: "Extensions" });
    await button.click();
    const dictionary = menu.getByRole("group", { name: "Dictionary" });
    await dictionary.getByText("Not allowed on this site").waitFor();
    await dictionary.getByRole("button", { name: "Site access" }).click();
    // The options are looked for in the whole gallery, as the list does not have to lie inside the
    // group.
    await gallery.getByRole("option", { name: "This site" }).click();
    // Text is otherwise matched in part and without regard to case, so "Not allowed on this site"
    // would pass as well.
    await dictionary.getByText("Allowed on this site", { exact: true }).waitFor();
    await dictionary.getByRole("button", { name: "Unpin extension" }).click();
    await expect.poll(buttons).not.toContain("Dictionary");

    // The press beside the menu that closes it must not open it again.
    await button.click({ force: true });
    await menu.waitFor({ state: "detached" });
    await button.press("Enter");
    await menu.waitFor();
    await gallery.keyboard.press("Escape");
    await menu.waitFor({ state: "detached" });
    // Closing by Escape must give the focus back to the button, so that a user of the keyboard
    // goes on from there.
    await expect.poll(() => button.evaluate((element) => element.matches(":focus"))).toBe(true);
  },
);

journey(
  "the tab switcher goes by a pointer that moves, and by the key that is let go",
  async ({ gallery, expect }) => {
    const log = gallery.getByRole("log");
    const card = gallery.getByRole("button", { name: "Timetables", exact: true }).last();
    const open = gallery.getByRole("button", { name: "tab-switcher: three tabs" });
    // Opened a first time only to learn where the card lies. The pointer is then put there while
    // the switcher is closed, so that the card next appears under a pointer at rest.
    await open.press("Enter");
    await gallery.getByRole("button", { name: "Plan a journey to the north" }).waitFor();
    const { x = 0, y = 0 } = (await card.boundingBox()) ?? {};
    await gallery.keyboard.press("Escape");
    await gallery.mouse.move(x + 50, y + 50);
    await open.press("Enter");
    await card.waitFor();
    // Letting go of the key selects. The log is checked for hover only after the selection is in
    // it, so a hover caused by the opening would have been written by then.
    await gallery.keyboard.press("Control");
    await log.getByText("panel:action select").waitFor();
    expect(await log.innerText()).not.toContain("hover");

    // With the card at 200, 300 the pointer rested at 250, 350 and now goes to 260 and 270. This
    // real movement is what must count as hover.
    await gallery.mouse.move(x + 60, y + 50);
    await gallery.mouse.move(x + 70, y + 50);
    await log.getByText("panel:action hover").waitFor();
  },
);
