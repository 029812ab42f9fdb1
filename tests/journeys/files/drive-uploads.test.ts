import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { filesFolder, names, openFiles, row } from "../../helpers/page/drive-tab.ts";
import { sidebar } from "../../helpers/page/sidebar.ts";
import { signIn } from "../../helpers/page/sign-in.ts";
import { journey } from "../journey.ts";

journey(
  "files of the desktop arrive beside what is there, and others are named",
  async ({ page, expect }) => {
    const folder = await filesFolder(await signIn(page));
    writeFileSync(`${folder}/old.txt`, "old");
    await openFiles(page);
    await row(page, "old.txt").waitFor();
    const picking = page.waitForEvent("filechooser");
    await sidebar(page).getByRole("button", { name: "More" }).click();
    await page.getByRole("menuitem", { name: "Upload files" }).click();
    const files = ["new.txt", "old.txt", "later.txt"].map((name) => {
      return { name, mimeType: "text/plain", buffer: Buffer.from("new") };
    });
    await (await picking).setFiles(files);
    await page.getByText("Uploaded 2/3 files. Failed: old.txt").waitFor();
    await expect.poll(() => names(page)).toEqual(["Files", "later.txt", "new.txt", "old.txt"]);
    expect(readdirSync(folder)).toHaveLength(3);
    expect(readFileSync(`${folder}/old.txt`, "utf8")).toBe("old");
  },
);

journey("a page whose files are still on their way asks before it closes", async ({ page }) => {
  await signIn(page);
  await openFiles(page);
  await page.route("**/drive/upload", () => {});
  const picking = page.waitForEvent("filechooser");
  await sidebar(page).getByRole("button", { name: "More" }).click();
  await page.getByRole("menuitem", { name: "Upload files" }).click();
  const file = { name: "new.txt", mimeType: "text/plain", buffer: Buffer.from("new") };
  await (await picking).setFiles([file]);
  await row(page, "new.txt").waitFor();
  const asking = page.waitForEvent("dialog");
  await page.close({ runBeforeUnload: true });
  await (await asking).accept();
});
