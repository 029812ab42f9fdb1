/*
 * Drives the vault's dialogs in a gallery page narrowed to its "Vault" section, with no sign-in
 * and no vault around them. Each journey opens a dialog by its button, works it mostly by
 * keyboard, and reads the outcome from the page itself, which prints what the dialog handed over
 * as JSON text. The forms must take the keyboard on opening, since the tests type without clicking
 * a field first.
 */
import type { Page } from "playwright-core";
import { expect } from "vitest";
import { journey } from "../journey.ts";

journey.override({ gallerySections: ["Vault"] });

/**
 * Resolves only once the dialog is visible, so a caller can type straight away. The locator it
 * returns is looked up anew on each use, so it also fits a dialog opened later under the same
 * name.
 */
async function openNewSecret(gallery: Page) {
  const dialog = gallery.getByRole("dialog", { name: "New secret" });
  await gallery.getByRole("button", { name: "New secret" }).click();
  await dialog.waitFor();
  return dialog;
}

journey("a new secret is discarded only after a question", async ({ gallery }) => {
  const question = gallery.getByRole("dialog", { name: "Discard changes?" });
  const dialog = await openNewSecret(gallery);
  // Blanks alone don't count as a change: Escape closes the form without the question that "Shop"
  // brings below.
  await gallery.keyboard.type("  ");
  await gallery.keyboard.press("Escape");
  await dialog.waitFor({ state: "detached" });

  await openNewSecret(gallery);
  await gallery.keyboard.type("Shop");
  await gallery.keyboard.press("Escape");
  await question.getByRole("button", { name: "Cancel" }).click();
  // A press beside the dialog counts once a pointer reaches that again.
  await dialog.click({ trial: true });
  // The point lies at the left edge of the page, outside the dialog, so this press must raise the
  // same question as Escape did.
  await gallery.mouse.click(5, 300);
  await question.waitFor();
  // Escape answers the question like "Cancel": only the question goes, and the form below still
  // holds "Shop".
  await gallery.keyboard.press("Escape");
  await question.waitFor({ state: "detached" });
  expect(await dialog.getByLabel("Name", { exact: true }).inputValue()).toBe("Shop");
});

journey("a new secret keeps what was typed until it is stored", async ({ gallery }) => {
  const dialog = await openNewSecret(gallery);
  await gallery.keyboard.type("Shop");
  await dialog.getByRole("button", { name: "Save" }).click();
  await dialog.getByText("Fill in at least one field").waitFor();
  await dialog.getByRole("button", { name: "Type" }).click();
  await gallery.getByRole("option", { name: "Login" }).click();

  await dialog.getByRole("button", { name: "Add field" }).click();
  await gallery.getByRole("menuitem", { name: "Account" }).click();
  await gallery.getByRole("menuitem", { name: "Password", exact: true }).click();
  // Its value has the keyboard: what is typed at once must not become its name, which all can read.
  await gallery.keyboard.type("two");
  const second = dialog.getByLabel("password_2");
  await dialog.getByLabel("Password", { exact: true }).fill("one");
  // Filling the first password took the focus away from this one, so it is masked. Twenty dots
  // stand for the three letters of "two", which keeps the length hidden too.
  expect(await second.inputValue()).toBe("•".repeat(20));

  await second.focus();
  // The first Enter meets a failure and leaves the dialog open; the second one, after the "!",
  // stores the secret and closes it. The payload then has "two!", which shows that the caret
  // stayed at the end of "two".
  await gallery.keyboard.press("Enter");
  await dialog.getByText("The service can't be reached.").waitFor();
  // It goes on in the field that it was sent from.
  await gallery.keyboard.type("!");
  await gallery.keyboard.press("Enter");
  await dialog.waitFor({ state: "detached" });
  await gallery.getByText('"payload":{"password":"one","password_2":"two!"}').waitFor();
});

journey("a secret moves to an environment of the chosen collection", async ({ gallery }) => {
  const dialog = gallery.getByRole("dialog", { name: 'Move "Database"' });
  const move = dialog.getByRole("button", { name: "Move" });
  // The options are looked up in the whole page and not inside the dialog, unlike the button that
  // opens them.
  const choose = async (field: string, option: string) => {
    await dialog.getByRole("button", { name: field }).click();
    await gallery.getByRole("option", { name: option }).click();
  };
  await gallery.getByRole("button", { name: "Move", exact: true }).click();
  expect(await move.isDisabled()).toBe(true);
  await choose("Collection", "No collection");
  // Without a collection there is no environment to choose, so the button is absent and not merely
  // disabled. It appears, with nothing chosen, once "Shop" is picked.
  expect(await dialog.getByRole("button", { name: "Environment" }).count()).toBe(0);
  await choose("Collection", "Shop");
  expect(await dialog.getByRole("button", { name: "Environment" }).innerText()).toBe(
    "No environment",
  );
  await choose("Environment", "Production");
  await move.click();
  await gallery.getByText('"type":"move","collectionId":"shop","environmentId":"prod"').waitFor();
});

journey("the slug of a collection follows its name until it is changed", async ({ gallery }) => {
  await gallery.getByRole("button", { name: "New collection" }).click();
  const dialog = gallery.getByRole("dialog");
  const slug = dialog.getByLabel("Slug");
  await slug.waitFor();
  await gallery.keyboard.type("My Apps!");
  expect(await slug.inputValue()).toBe("my-apps");
  // Editing the slug by hand cuts its tie to the name. Were it still tied, the name "Others" would
  // replace "apps" before Enter saves the form.
  await slug.fill("apps");
  await dialog.getByLabel("Collection name").fill("Others");
  await gallery.keyboard.press("Enter");
  await gallery.getByText('"type":"save","name":"Others","slug":"apps"').waitFor();
});
