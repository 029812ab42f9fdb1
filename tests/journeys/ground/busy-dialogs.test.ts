/*
 * Checks dialogs at the two moments when the page is waiting for something. In the first journey
 * the request of a dialog is held back, the test tries to close the dialog, and then the request
 * is refused. In the second the script at inline-overlay-host comes late, and the keys typed
 * meanwhile must still fill in and send the form.
 */
import { signIn } from "../../helpers/page/sign-in.ts";
import { journey } from "../journey.ts";

journey(
  "a dialog stays while its request is under way, and says why that was refused",
  async ({ page, expect }) => {
    const { keyboard } = page;
    await signIn(page);
    await page.goto("/ref/settings/databases");
    const press = (name: string) => page.getByRole("button", { name, exact: true }).first().click();
    // Each entry has the name of a dialog, the address that its request goes to, and the steps
    // that open it.
    const dialogs = [
      ["Invite member", "**/invitations", () => press("Invite member")],
      ["Create database", "**/databases", () => press("Create database")],
      [
        "Add other computer",
        "**/add-remote",
        async () => {
          await press("Add computer");
          await page.getByRole("menuitem", { name: "Add other computer" }).click();
          await press("Remote install");
        },
      ],
    ] as const;
    for (const [name, address, open] of dialogs) {
      let refuse = () => {};
      const refusal = new Promise<void>((resolve) => {
        refuse = resolve;
      });
      await page.route(address, async (route) => {
        await refusal;
        await route.fulfill({ status: 400, json: { error: `Not now: ${name}` } });
      });
      await open();
      const dialog = page.getByRole("dialog", { name });
      const field = dialog.getByRole("textbox").first();
      // Listening starts before Enter, as a request sent earlier than that would be missed.
      const asked = page.waitForRequest(address);
      await field.fill("anna@example.com");
      await keyboard.press("Enter");
      await asked;
      // Escape and a click in the corner of the page must both leave the dialog open while the
      // request is pending.
      await keyboard.press("Escape");
      await page.mouse.click(5, 5);
      refuse();
      await dialog.getByRole("alert").getByText(`Not now: ${name}`).waitFor();
      expect(await field.inputValue()).toBe("anna@example.com");
      // An Escape would first close a toast.
      await dialog.getByRole("button", { name: "Cancel" }).click();
      await dialog.waitFor({ state: "detached" });
    }
  },
);

journey(
  "what is typed while the first dialog is on its way acts as if that were there",
  async ({ page }) => {
    await signIn(page);
    await page.route("**/assets/inline-overlay-host*", async (route) => {
      // The five keys take about a tenth of a second, so they are all pressed well within this
      // one.
      await new Promise((resolve) => setTimeout(resolve, 1000));
      await route.continue();
    });
    await page.goto("/ref/settings/databases");
    await page.getByRole("button", { name: "Create database", exact: true }).first().click();
    await page.keyboard.type("shop\n", { delay: 20 });
    await page.getByText("shop", { exact: true }).waitFor();
  },
);
