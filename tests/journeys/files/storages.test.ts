/*
 * Signs two browsers in to one account, disconnects a bucket in the first and waits until its row
 * is gone in both. The second browser is not reloaded in between, so it has to learn of the change
 * by itself.
 */
import { signIn } from "../../helpers/page/sign-in.ts";
import { send } from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

journey("a disconnected bucket is gone in all browsers", async ({ page, otherPage, expect }) => {
  const { email } = await signIn(page);
  await send(page, "[mock:storages]");
  await signIn(otherPage, { email });
  const lists = await Promise.all(
    [page, otherPage].map(async (each) => {
      await each.goto("/ref/settings/storages");
      const list = each.getByRole("region", { name: "Storages" });
      await list.getByRole("group", { name: "backups" }).waitFor();
      return list;
    }),
  );
  // Reads the rows at once, without waiting, so a row that must be there has to be awaited first.
  const names = () =>
    lists[0]?.getByRole("group").evaluateAll((rows) => rows.map((row) => row.ariaLabel));
  expect(await names()).toEqual(["Tovane Storage", "shop-pictures / 2026", "backups"]);

  await lists[0]?.getByRole("button", { name: "Options for backups" }).click();
  await page.getByRole("menuitem", { name: "Disconnect" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "Disconnect" }).click();
  for (const list of lists) {
    await list.getByRole("group", { name: "backups" }).waitFor({ state: "detached" });
  }
  // After a fresh load the bucket must still be gone, which shows that more than the open page had
  // changed.
  await page.goto("/ref/settings/storages");
  await lists[0]?.getByRole("group", { name: "shop-pictures / 2026" }).waitFor();
  expect(await names()).toEqual(["Tovane Storage", "shop-pictures / 2026"]);
});
