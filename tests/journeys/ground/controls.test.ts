/*
 * Tries single controls in the gallery, a page that shows them in named sections. The journeys act
 * with mouse or keyboard and read the result from the section itself or from the messages that the
 * gallery writes, such as "panel: folded".
 */
import type { Page } from "playwright-core";
import { expect, vi } from "vitest";
import { journey } from "../journey.ts";

journey.override({ gallerySections: ["Panel", "Keys", "Trees"] });

const section = (page: Page, name: string) => page.getByRole("region", { name, exact: true });

journey(
  "folds a panel that is dragged small, and opens it in its old width",
  async ({ gallery }) => {
    const panel = section(gallery, "Panel");
    const width = async () => (await panel.getByText("Folds when small").boundingBox())?.width;
    const dragBy = async (distance: number) => {
      const strip = await panel.getByRole("separator").boundingBox();
      if (!strip) throw new Error("The panel has no strip");
      // Takes hold 4 pixels from the left edge of the strip, at half its height.
      const [x, y] = [strip.x + 4, strip.y + strip.height / 2];
      await gallery.mouse.move(x, y);
      await gallery.mouse.down();
      // Goes in five steps, so that the page sees the pointer on its way and not just at the end.
      await gallery.mouse.move(x + distance, y, { steps: 5 });
      await gallery.mouse.up();
    };

    // The mouse works in coordinates of the visible page, so the strip has to be in view.
    await panel.scrollIntoViewIfNeeded();
    await dragBy(60);
    expect(await width()).toBe(300);
    // Dragging 220 back from 300 would leave 80, which is small enough to fold. Opening must bring
    // back 300 and not 80, also after a reload.
    await dragBy(-220);
    await gallery.getByRole("log").getByText("panel: folded").waitFor();
    await panel.getByRole("button", { name: "Panel" }).click();
    await vi.waitFor(async () => expect(await width()).toBe(300));
    await gallery.reload();
    expect(await width()).toBe(300);
  },
);

journey(
  "gives keys to a text field, an open layer and the page, in this order",
  async ({ gallery }) => {
    const keys = section(gallery, "Keys");
    const lastChord = () => keys.getByText("Last chord:").textContent();
    await keys.getByRole("textbox").fill("text");
    await gallery.keyboard.press("Control+c");
    // The field keeps Control+c for itself, while Control+k gets past it and is reported as mod+k.
    expect(await lastChord()).toBe("Last chord: none");
    await gallery.keyboard.press("Control+k");
    expect(await lastChord()).toBe("Last chord: mod+k");

    await keys.getByRole("button", { name: "Open layer" }).click();
    await gallery.keyboard.press("Alt+t");
    // The open layer keeps Alt+t from the page, so the chord from before still stands. Once Escape
    // has closed the layer, the same keys arrive.
    expect(await lastChord()).toBe("Last chord: mod+k");
    await gallery.keyboard.press("Escape");
    await gallery.getByRole("log").getByText("layer: closed by Escape").waitFor();
    expect(await lastChord()).toBe("Last chord: escape");
    await gallery.keyboard.press("Alt+t");
    expect(await lastChord()).toBe("Last chord: alt+t");
  },
);

journey("offers the actions of a tree's item, unless it is busy", async ({ gallery }) => {
  const row = (name: string) => section(gallery, "Trees").getByRole("button", { name });
  expect(await row("Starting").isDisabled()).toBe(true);
  await row("With a menu").click();
  expect(await gallery.getByRole("menuitem", { name: "Wipe" }).isDisabled()).toBe(true);
  await gallery.getByRole("menuitem", { name: "Stop" }).click();
  await gallery.getByText("tree action: Stop").waitFor();
  await row("Add a machine").click();
  await gallery.getByText("tree create").waitFor();

  await row("Terminals").click();
  await row("New terminal").click();
  await gallery.getByText("terminal: create").waitFor();
  // The row is pressed again for each action, as choosing one closes the menu. "Open" is then
  // reported as "terminal: open first".
  for (const action of ["Open", "Kill"]) {
    await row("zsh").click();
    await gallery.getByRole("menuitem", { name: action }).click();
    await gallery.getByText(`terminal: ${action.toLowerCase()} first`).waitFor();
  }

  // Folding the group takes its rows out of the page.
  await row("Machines").click();
  await row("With a menu").waitFor({ state: "detached" });
});
