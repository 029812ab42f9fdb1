import type { Page } from "playwright-core";
import { expect } from "vitest";
import { journey } from "../journey.ts";

journey.override({ gallerySections: ["Menus", "Dialogs"] });

const focusedText = (page: Page) => page.evaluate(() => document.activeElement?.textContent ?? "");

/** Enough for whatever a click opens to be there. */
const twoFrames = (page: Page) =>
  page.evaluate(
    () => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve))),
  );

journey("uses a menu with the keyboard alone", async ({ gallery }) => {
  const button = gallery.getByRole("button", { name: "Menu", exact: true });
  const menu = gallery.getByRole("menu");
  const row = (name: string) => menu.getByRole("menuitem", { name });
  await button.focus();
  await gallery.keyboard.press("Enter");

  await row("New").and(gallery.locator(":focus")).waitFor();

  // Round the end first, and later over the disabled entry that follows "Pinned".
  for (const label of ["Delete", "New", "Rename", "Pinned", "Move to", "Zoom"]) {
    await gallery.keyboard.press(label === "Delete" ? "ArrowUp" : "ArrowDown");
    await row(label).and(gallery.locator(":focus")).waitFor();
  }
  await gallery.keyboard.press("+");
  await row("Zoom").getByText("110%").waitFor();

  await gallery.keyboard.press("Escape");
  await menu.waitFor({ state: "detached" });
  await button.and(gallery.locator(":focus")).waitFor();
  await gallery.keyboard.press("Enter");
  await menu.waitFor();
});

journey("closes a menu by a click on its button, however slow", async ({ gallery }) => {
  const button = gallery.getByRole("button", { name: "Menu", exact: true });
  const menu = gallery.getByRole("menu");
  await button.click();
  await menu.waitFor();
  await button.click({ delay: 400 });
  await twoFrames(gallery);
  expect(await menu.count()).toBe(0);

  await button.click();
  await menu.getByRole("menuitem", { name: "Move to" }).hover();
  await gallery.getByRole("menuitem", { name: "Documents" }).click();
  await gallery.getByRole("log").getByText("menu select: Documents").waitFor();
  await menu.waitFor({ state: "detached" });
  // Nothing keeps the next click from opening it again, until a click on the button closes it.
  await button.click();
  await menu.waitFor();
  await button.click();
  await twoFrames(gallery);
  expect(await menu.count()).toBe(0);
});

journey("chooses from a list above the page", async ({ gallery }) => {
  const select = gallery.getByRole("button", { name: "Month" }).first();
  const options = gallery.getByRole("option").filter({ hasText: "March" });
  await select.click();
  await gallery.getByRole("textbox", { name: "Search..." }).fill("third");
  await gallery.keyboard.press("Enter");
  await gallery.getByRole("log").getByText("select: march").waitFor();
  await select.getByText("March").waitFor();
  await options.waitFor({ state: "detached" });
});

journey("keeps what was typed in a dialog while its list closes", async ({ gallery }) => {
  await gallery.getByRole("button", { name: "Dialog", exact: true }).click();
  const dialog = gallery.getByRole("dialog", { name: "First dialog" });
  const option = gallery.getByRole("option", { name: "January" });
  const text = dialog.getByRole("textbox");
  await text.fill("typed");
  await dialog.getByRole("button", { name: "Month" }).click();
  await option.waitFor();
  await gallery.keyboard.press("Escape");
  await option.waitFor({ state: "detached" });
  expect(await text.inputValue()).toBe("typed");

  for (let step = 0; step < 6; step++) {
    await gallery.keyboard.press("Tab");
    expect(await dialog.locator(":focus").count()).toBe(1);
  }
  await gallery.keyboard.press("Escape");
  await dialog.waitFor({ state: "detached" });
  expect(await focusedText(gallery)).toBe("Dialog");
});

journey("closes one thing in a dialog of the page for each Escape", async ({ gallery }) => {
  await gallery.getByRole("button", { name: "Top right, glass" }).click();
  const dialog = gallery.getByRole("dialog", { name: "Dialog" });
  const option = gallery.getByRole("option", { name: "January" });
  const field = dialog.getByRole("textbox", { name: "Text" });
  await dialog.getByRole("button", { name: "Month" }).click();
  await option.waitFor();
  await gallery.keyboard.press("Escape");
  await option.waitFor({ state: "detached" });

  await field.focus();
  await gallery.keyboard.press("Escape");
  expect(await field.and(gallery.locator(":focus")).count()).toBe(0);
  await gallery.keyboard.press("Tab");
  expect(await dialog.locator(":focus").count()).toBe(1);
  await gallery.keyboard.press("Escape");
  await dialog.waitFor({ state: "detached" });
});

journey("holds a confirm dialog while its answer is carried out", async ({ gallery }) => {
  await gallery.getByLabel("confirmMatch").fill("Blue");
  await gallery.getByLabel("Fails").check();
  await gallery.getByRole("button", { name: "Confirm", exact: true }).click();
  const dialog = gallery.getByRole("dialog", { name: "Delete the folder?" });
  await dialog.getByRole("textbox").fill("Blue");
  await gallery.keyboard.press("Enter");
  await dialog.locator("[data-loading]").waitFor();
  await gallery.keyboard.press("Escape");
  await gallery.mouse.click(5, 5);
  await dialog.getByRole("button", { name: "Delete", disabled: false }).waitFor();

  await gallery.keyboard.press("Escape");
  await dialog.waitFor({ state: "detached" });
});
