import { signIn } from "#platform/service/sync/testing.ts";
import { DesktopKeyboard } from "../../helpers/desktop-keyboard.ts";
import { panelsOf } from "../../helpers/page/panels.ts";
import { emptyThread } from "../../helpers/page/thread-pane.ts";
import { siteOn } from "../../helpers/page/web-pages.ts";
import { journey } from "../journey.ts";

journey(
  "a login that was typed into a web page is kept for all devices, and fills in the next sign-in",
  async ({ desktop, expect }) => {
    const email = await desktop.storeAccount();
    const page = await desktop.start();
    await emptyThread(page).waitFor();
    const site = siteOn(desktop.serviceUrl);
    await page.evaluate(
      (url) => window.__TOVANE_RUNTIME__?.browser.openUrl({ url }),
      `${site}/sign-in`,
    );
    const view = await desktop.view();
    const panels = await panelsOf(page);
    const keyboard = await DesktopKeyboard.of(desktop);
    const name = view.getByLabel("Name");
    const signInButton = view.getByRole("button", { name: "Sign in" });
    const typeLogin = async (password: string) => {
      await name.click({ clickCount: 3 });
      await keyboard.type("ada");
      await view.getByLabel("Password").click();
      await keyboard.type(password);
      await signInButton.click();
    };

    await typeLogin("wrong");
    await view.getByText("This password is wrong.").waitFor();
    await typeLogin("open sesame");
    const prompt = panels.getByRole("dialog", { name: "Save password for one.localhost?" });
    await prompt.waitFor();
    await view.getByText("You are signed in as ada.").click();
    await prompt.waitFor({ state: "detached" });

    await view.getByRole("button", { name: "Sign out" }).click();
    await typeLogin("open sesame");
    await prompt.getByRole("button", { name: "Save" }).click();
    const elsewhere = await signIn(desktop.serviceUrl, email.replace(/@.*/, ""));
    const follower = await elsewhere.follow({ space_data: {} });
    const names = () => follower.rowsOf("space_data").map((row) => row.name);
    await expect.poll(names).toContain("one.localhost");
    await prompt.waitFor({ state: "detached" });

    await view.getByRole("button", { name: "Sign out" }).click();
    await name.click();
    const proposal = panels.getByRole("option", { name: "ada" });
    await proposal.waitFor();
    // Until then a press there could be the second of a double click.
    await page.waitForTimeout(600);
    await keyboard.press("ArrowDown");
    await panels.getByRole("option", { name: "ada", selected: true }).waitFor();
    await keyboard.press("Enter");
    await expect.poll(() => view.getByLabel("Password").inputValue()).toBe("open sesame");
    await signInButton.click();
    await view.getByText("You are signed in as ada.").waitFor();

    await view.getByRole("link", { name: "Change your password" }).click();
    const change = async (old: string) => {
      await view.getByLabel("Old password").click();
      await keyboard.type(old);
      await view.getByLabel("New password").click();
      await keyboard.type("sesame, open");
      await view.getByRole("button", { name: "Change" }).click();
    };
    await change("wrong");
    await view.getByText("The old password is wrong.").waitFor();
    await change("open sesame");
    await view.getByText("Your password has changed.").waitFor();
    await panels.getByRole("dialog", { name: "Update one.localhost?" }).waitFor();
    expect(await view.getByLabel("New password").inputValue()).toBe("");
  },
);
