/*
 * Makes an API key in the settings, takes it from the clipboard, and lists a space's files with it
 * at the service. The same key is tried while active, after it is deactivated and after it is
 * activated again, and the status has to follow: 200, 401, 200.
 */
import { ask } from "#platform/service/test-requests.ts";
import { signIn } from "../../helpers/page/sign-in.ts";
import { copyingJourney } from "../journey.ts";

copyingJourney(
  "a new API key is copied, and reads files until it is deactivated",
  async ({ page, expect }) => {
    const { url, spaceId } = await signIn(page);
    await page.goto("/ref/settings/api-keys");
    const keys = page.getByRole("region", { name: "API Keys" });
    await keys.getByRole("button", { name: "New API key" }).click();
    // The line break presses Enter, which sends the form. The name comes back in the label of the
    // key's menu, "Options for Import".
    await page.keyboard.type("Import\n");
    const newKey = keys.getByRole("button", { name: "New API key" });
    await newKey.and(page.locator(":focus")).waitFor();
    await keys.getByRole("button", { name: "Copy key" }).click();
    await keys.getByRole("button", { name: "Copied" }).waitFor();

    const key = await page.evaluate(() => navigator.clipboard.readText());
    // Sends a new request at each call, so that one key can be tried in each of its states.
    const status = async () =>
      (await ask(url, `GET /spaces/${spaceId}/fs?containerId=main`, null, key)).status;
    const choose = async (entry: string) => {
      await keys.getByRole("button", { name: "Options for Import" }).click();
      await page.getByRole("menuitem", { name: entry }).click();
    };
    expect(await status()).toBe(200);
    await choose("Deactivate");
    // The status is asked for once, without another try, so the page has to show the change first.
    await keys.getByText("Deactivated").waitFor();
    expect(await status()).toBe(401);
    await choose("Activate");
    await keys.getByText("Created").waitFor();
    expect(await status()).toBe(200);
  },
);
