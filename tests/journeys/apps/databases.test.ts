/*
 * Takes a database through its life on the settings page and checks with the `pg` client what its
 * credentials are good for. The address is read from the card once and used both before and after
 * the deletion, so the steps depend on their order.
 */
import pg from "pg";
import { signIn } from "../../helpers/page/sign-in.ts";
import { journey } from "../journey.ts";

journey(
  "a database is made, reached with what its card shows, deleted and restored",
  async ({ page, expect }) => {
    await signIn(page);
    await page.goto("/ref/settings/databases");
    const databases = page.getByRole("region", { name: "Databases" });
    // Doesn't wait for a result, so it serves for the name that is refused as well.
    const create = async (name: string) => {
      await databases.getByRole("button", { name: "Create database" }).click();
      await page.getByPlaceholder("customer-data").fill(name);
      await page.keyboard.press("Enter");
    };
    await create("shop");
    const shop = databases.getByRole("group", { name: "shop" });
    await shop.getByRole("button", { name: "Get credentials" }).click();
    const uri = (await shop.getByText("postgresql://").textContent()) ?? "";
    // The name is taken by now. The form stays open with its alert, and Cancel has to clear both.
    await create("shop");
    await page.getByRole("alert").getByText("a database of that name").first().waitFor();
    await page.getByRole("button", { name: "Cancel" }).click();
    expect(await databases.getByRole("alert").count()).toBe(0);

    const client = new pg.Client(uri);
    await client.connect();
    expect((await client.query("SELECT $1 AS given", ["tea"])).rows).toEqual([{ given: "tea" }]);
    await client.end();

    await shop.getByRole("button", { name: "Options for shop" }).click();
    await page.getByRole("menuitem", { name: "Delete" }).click();
    await page.getByRole("dialog").getByRole("textbox").fill("shop");
    await page.keyboard.press("Enter");
    await shop.getByText("Deleting in 14 days").waitFor();
    const focused = page.locator(":focus");
    // The dialog is gone after the deletion, so the focus must land on a button that still exists.
    await databases.getByRole("button", { name: "Create database" }).and(focused).waitFor();
    // 28P01 is PostgreSQL's code for a failed password login: the server answers, but the old
    // credentials don't get in while the deletion is pending. A `pg` client can't connect a second
    // time, hence the new one.
    await expect(new pg.Client(uri).connect()).rejects.toMatchObject({ code: "28P01" });
    await shop.getByRole("button", { name: "Restore" }).click();
    await shop.getByRole("button", { name: "Get credentials" }).waitFor();
  },
);
