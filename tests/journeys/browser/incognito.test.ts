import { execFileSync } from "node:child_process";
import { panelsOf } from "../../helpers/page/panels.ts";
import { tabNamed } from "../../helpers/page/tab-strip.ts";
import { emptyThread } from "../../helpers/page/thread-pane.ts";
import { siteOn } from "../../helpers/page/web-pages.ts";
import { journey } from "../journey.ts";

journey("an incognito page leaves nothing on the disk", async ({ desktop, expect }) => {
  const mark = "hush-hush";
  const site = siteOn(desktop.serviceUrl);
  await desktop.storeAccount();
  const page = await desktop.start();
  await emptyThread(page).waitFor();
  const visit = (path: string) =>
    page.evaluate(
      (url) => window.__TOVANE_RUNTIME__?.browser.openUrl({ url, incognito: true }),
      `${site}${path}?${mark}`,
    );
  await visit("/ads");
  await tabNamed(page, "The market – One").waitFor();
  await visit("/files/small.txt");
  await (await panelsOf(page)).getByText("small.txt").waitFor();
  await desktop.quit();
  const search = () => execFileSync("grep", ["-rla", mark, desktop.folder], { encoding: "utf8" });
  expect(search).toThrow(expect.objectContaining({ status: 1 }));
});
