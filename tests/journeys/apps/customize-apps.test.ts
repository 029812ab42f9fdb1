/*
 * Takes an app from the store through installing, opening and uninstalling, for a user with two
 * spaces. It is installed in Home, looked for in Work, and removed in Home again, so the switch
 * between the spaces has to come before each visit to the store.
 */
import { switchSpace } from "../../helpers/page/sidebar.ts";
import { openSignedIn, signIn } from "../../helpers/page/sign-in.ts";
import { journey } from "../journey.ts";

journey(
  "an app is installed in one of two spaces, opened, and taken out again",
  async ({ expect, page }) => {
    const { email } = await signIn(page, { spaces: ["Home", "Work"] });
    const button = (name: string) => page.getByRole("button", { name, exact: true });
    const recipes = page.getByRole("group", { name: "Recipe box" });
    const badge = recipes.getByRole("img", { name: "Installed" });

    await openSignedIn(page, "/ref/store");
    await recipes.getByRole("button", { name: "Install" }).click();
    await badge.waitFor();
    await recipes.click();
    await page.getByRole("heading", { name: "What it does" }).waitFor();
    await button("Open").click();
    await page.getByRole("tab", { name: "Recipe box" }).waitFor();
    await recipes.waitFor({ state: "detached" });
    const appPage = page.frameLocator("iframe[title='App preview']");
    await appPage.getByText(`${email} uses it in Home.`).waitFor();

    await switchSpace(page, "Work");
    await page.goto("/ref/store");
    // An Install button in Work shows that the installation in Home doesn't count here.
    await recipes.getByRole("button", { name: "Install" }).waitFor();
    await switchSpace(page, "Home");
    await page.goto("/ref/store/recipe-box");
    await button("App options").click();
    await page.getByRole("menuitem", { name: "Uninstall" }).click();
    const question = page.getByRole("dialog", { name: "Uninstall Recipe box?" });
    await question.getByRole("button", { name: "Uninstall" }).click();
    await button("Install").waitFor();
    await question.waitFor({ state: "detached" });
    // Once the dialog is gone, the focus has to be on Install, so that someone using the keyboard
    // doesn't lose their place.
    await button("Install").and(page.locator(":focus")).waitFor();
    // The count doesn't wait, so it comes after the steps that show the app to be gone.
    expect(await page.getByRole("tab", { name: "Recipe box" }).count()).toBe(0);
  },
);
