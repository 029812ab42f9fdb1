/*
 * Checks that choices made in one browser reach a second one signed in as the same user, and
 * outlast a reload. Both journeys work with two pages: one changes a setting, the other has to
 * show it without being touched. They then take something away, the page's engine or the service's
 * list of models, and expect the remembered choice to hold. Language and theme are watched frame
 * by frame, the model through the label of its switcher.
 */
import type { Page } from "playwright-core";
import { expect } from "vitest";
import { ask } from "#platform/service/test-requests.ts";
import { waitForSync, waitForUploads } from "../../helpers/page/local-database.ts";
import { offerModels } from "../../helpers/page/offered-models.ts";
import { chooseLanguage, openSettings, settings } from "../../helpers/page/settings-page.ts";
import {
  chooseInChatMenu,
  newConversation,
  openSpace,
  openSpaceForm,
  switchSpace,
} from "../../helpers/page/sidebar.ts";
import { signIn } from "../../helpers/page/sign-in.ts";
import { journey } from "../journey.ts";

declare global {
  interface Window {
    /** Each theme and each language that a frame has had. */
    shown: Set<unknown>;
  }
}

/**
 * Picks a model, either plainly or by its levels. Levels are chosen in the model's submenu, which
 * opens on hover, and leave the menu open, so Escape has to close it. Without levels the click on
 * the model itself ends the choice.
 */
async function pickModel(page: Page, model: RegExp, ...levels: RegExp[]) {
  const option = (name: RegExp) => page.getByRole("menuitemradio", { name });
  await page.locator("[data-model-switcher]").click();
  for (const level of levels) {
    await option(model).locator("..").getByLabel("Model options").hover();
    await option(level).click();
  }
  if (levels.length) await page.keyboard.press("Escape");
  else await option(model).click();
}

journey(
  "language and theme follow the user, and cost no typed text",
  async ({ page, otherPage }) => {
    const { email } = await signIn(page);
    await signIn(otherPage, { email });
    await newConversation(otherPage);
    await chooseInChatMenu(otherPage, "New Thread", "Rename");
    // The name is left half typed, without Enter, so that the change of language and theme meets
    // an open field.
    await otherPage.getByRole("textbox", { name: "Chat name" }).pressSequentially("Work");

    await openSettings(page);
    await chooseLanguage(page, "Deutsch");
    await settings(page, "Einstellungen").waitFor();
    await page.getByRole("button", { name: "Hell" }).click();

    await otherPage.locator('html[data-theme="light"][lang="de"]').waitFor();
    // The keys go to whatever has the focus. "Work" and "shop" make "Workshop" only if the field
    // has kept both its text and its focus.
    await otherPage.keyboard.type("shop");
    await otherPage.keyboard.press("Enter");
    await page.getByRole("button", { name: "Workshop" }).waitFor();

    // Without its settings row, which only the local database has, a page knows both as well.
    await otherPage.route("**/assets/engine-*", () => {});
    // A route handler that does nothing leaves the request hanging, so the engine does not load on
    // this reload. The script has to be added before the reload to see the first frames.
    await otherPage.addInitScript(noteFirstFrames);
    await otherPage.reload();
    await otherPage.waitForFunction(() => window.shown.size > 1);
    // A set keeps the order of insertion and drops repeats. One frame in another theme or language
    // would add a third entry.
    expect(await otherPage.evaluate(() => [...window.shown])).toEqual(["light", "de"]);
  },
);

/** Runs in the page. */
function noteFirstFrames() {
  // The function is sent to the page as text, so it may use nothing from this module.
  window.shown = new Set();
  const note = () => {
    // Before there is a body nothing can be seen, so the theme does not count yet. The language
    // counts once the runtime is initialized.
    if (document.body) window.shown.add(document.documentElement.dataset.theme);
    const runtime = window.__TOVANE_RUNTIME__;
    if (runtime?.initialized) window.shown.add(runtime.locale.currentLocale);
    requestAnimationFrame(note);
  };
  requestAnimationFrame(note);
}

/**
 * The first model has levels to choose and the second has none, so pickModel is used in both its
 * ways.
 */
const models = [
  {
    id: "openai/gpt-5.6-luna",
    name: "GPT-5.6 Luna",
    provider: "openai",
    effortOptions: ["low", "medium", "high"],
    costTierOptions: ["low", "medium"],
  },
  { id: "mistral/codestral", name: "Codestral", provider: "mistral" },
];

journey(
  "the default model outlasts a new space, and the list a failing service",
  async ({ page, otherPage, ownService: { url }, expect }) => {
    // The offer has to stand before the sign-in, after which the pages ask for the models.
    for (const open of [page, otherPage]) await offerModels(open, models);
    const { email } = await signIn(page, { url });
    await signIn(otherPage, { url, email });
    await pickModel(page, /Luna/, /^Medium/, /^Standard/);
    await expect.poll(() => triggerLabel(otherPage)).toContain("Medium");

    await openSpaceForm(page);
    await page.getByRole("textbox", { name: "Space name" }).fill("Second");
    await page.keyboard.press("Enter");
    await switchSpace(otherPage, "Second");
    for (const open of [page, otherPage]) {
      await openSpace(open, "Second").waitFor();
      await open.waitForFunction(() => !window.__TOVANE_RUNTIME__?.modelPreferences.loading);
      await waitForUploads(open);
      // Both levels are in the label, though in another order than they were picked.
      expect(await triggerLabel(open)).toBe("GPT-5.6 Luna · Standard · Medium");
    }

    // Takes the context's routes away, so that the request for the models gets to the service,
    // which is told to fail it.
    await page.context().unrouteAll();
    await ask(url, "POST /dev/faults", { method: "GET", path: "/chat/models", status: 500 });
    await page.reload();
    await waitForSync(page);
    // Waits for the failure to arrive. The choice that follows is then made from a list the page
    // still had, and has to reach the other browser all the same.
    await page.waitForFunction(() => window.__TOVANE_RUNTIME__?.modelPreferences.error);
    await pickModel(page, /Codestral/);
    await otherPage.waitForFunction(
      () => window.__TOVANE_RUNTIME__?.modelPreferences.composerTriggerLabel() === "Codestral",
    );
  },
);

/**
 * Asks the runtime and not the drawn button. Without a runtime it gives undefined, which a polling
 * caller takes as not yet.
 */
const triggerLabel = (page: Page) =>
  page.evaluate(() => window.__TOVANE_RUNTIME__?.modelPreferences.composerTriggerLabel());
