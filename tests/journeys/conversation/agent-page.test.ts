/*
 * Checks an agent's own page on two devices signed in to one account: what is changed on one must
 * show on the other. The agent is made through the app's runtime object in the browser, not
 * through the form, and its page is then opened on both sides. One journey separates what is saved
 * at once from what waits for "Save"; the other hands the agent apps and skills and takes one away
 * again.
 */
import type { Page } from "playwright-core";
import { offerModels } from "../../helpers/page/offered-models.ts";
import { signIn } from "../../helpers/page/sign-in.ts";
import { button, shownThread } from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

/**
 * Limited to the work area, so the same name in the sidebar or the thread doesn't count.
 */
const heading = (page: Page, name: string) =>
  page.getByRole("region", { name: "Work area" }).getByRole("heading", { name, exact: true });
/**
 * The text goes into a pattern unescaped, which lets callers write "Model.*Sonnet 4.6" to match a
 * row's label and its value in one go. Hidden copies are left out.
 */
const row = (page: Page, text: string) =>
  page.getByRole("button", { name: new RegExp(`^${text}`) }).filter({ visible: true });
const dialog = (page: Page) => page.getByRole("dialog");

/** Makes a teammate and opens its page on both devices. */
async function openAda(page: Page, otherPage: Page) {
  const { email } = await signIn(page);
  await signIn(otherPage, { email });
  // The function runs inside the browser and can't see the test's variables. That is why the id it
  // returns is passed to the next evaluate as an argument.
  const agentId = await page.evaluate(async () => {
    const { agents } = window.__TOVANE_RUNTIME__ ?? {};
    const lists = {
      skillIds: [],
      appInstallationIds: [],
      computerIds: [],
      browserProfileIds: [],
    };
    const profile = { name: "Ada", description: "Counts", instructions: "", ...lists };
    return (await agents?.save(profile))?.agentId ?? "";
  });
  for (const each of [page, otherPage]) {
    await each.evaluate((id) => window.__TOVANE_RUNTIME__?.agents.openProfile(id), agentId);
    await heading(each, "Ada").waitFor();
  }
}

journey(
  "a model is saved at once, and the name with the form, which a taken one leaves as it is",
  async ({ expect, page, otherPage }) => {
    for (const each of [page, otherPage]) await offerModels(each);
    await openAda(page, otherPage);
    // The other device also opens the agent's thread, so that the rename can be checked both there
    // and in the page's heading.
    await otherPage.getByRole("button", { name: "Message" }).click();
    await button(page, "Edit").click();
    const name = page.getByLabel("Name", { exact: true });
    await name.and(page.locator(":focus")).fill("Ada Byron");
    await row(page, "Model").click();
    await page.getByRole("menuitemradio", { name: "Sonnet 4.6" }).click();
    // The model arrives before "Save" is pressed, while the heading still says "Ada": the typed
    // name stays in the form until it is saved.
    await row(otherPage, "Model.*Sonnet 4.6").waitFor();
    await heading(otherPage, "Ada").waitFor();

    // The name counts as taken although the assistant is written "Tovane": capitals make no
    // difference.
    await name.fill("TOVANE");
    await button(page, "Save").click();
    await page.getByText("An agent with this name already exists in this space.").waitFor();
    // Neither closing its tab nor a new page loses what was typed.
    await page.getByRole("tab").press("Delete");
    await button(page, "Keep editing").click();
    await page.reload();
    // Reading the value right after the reload shows that the unsaved name was kept outside the
    // page's memory.
    expect(await name.inputValue()).toBe("TOVANE");
    await name.fill("Ada Byron");
    await button(page, "Save").click();
    await heading(otherPage, "Ada Byron").waitFor();
    await shownThread(otherPage, "Ada Byron").waitFor();
  },
);

journey(
  "an agent is given apps and skills, and both devices list them",
  async ({ expect, page, otherPage }) => {
    await openAda(page, otherPage);
    await row(page, "Apps").click();
    await button(page, "Connect a new app").click();
    const daybook = page.getByRole("group", { name: "Daybook", exact: true }).first();
    await daybook.getByRole("button", { name: "Connect account" }).click();
    await button(page, "Daybook options").waitFor();
    await page.evaluate(async () => {
      const { customize, db, space } = window.__TOVANE_RUNTIME__ ?? {};
      customize?.close();
      const skill = { id: crypto.randomUUID(), name: "Tidy notes", enabled: 1 };
      // The skill is written straight to the app's database for the current space, which spares
      // the test the way through the dialogs.
      await db?.insert("skills", { ...skill, space_id: space?.currentSpaceId ?? "" });
    });
    // An agent that was given no skills or computers of its own shows "All" for them, although its
    // lists were saved empty.
    await row(page, "Skills.*All").waitFor();
    await row(page, "Computers.*All").waitFor();
    for (const [kind, name] of [
      ["Apps", "Daybook"],
      ["Skills", "Tidy notes"],
    ]) {
      await row(page, `${kind}`).click();
      await button(page, `Add ${name}`).click();
      await button(page, `Remove ${name}`).waitFor();
      await button(page, "Done").click();
      // The other device has to show each addition before the next kind is handled.
      await row(otherPage, `${kind}.*${name}`).waitFor();
    }
    await row(otherPage, "Apps").click();
    await button(otherPage, "Remove Daybook").click();
    await button(otherPage, "Done").click();
    // Removing the last app leaves "None yet" and doesn't turn into "All", the state of the
    // untouched rows above.
    await row(page, "Apps.*None yet").waitFor();
    expect(await dialog(page).count()).toBe(0);
  },
);
