import { execFileSync } from "node:child_process";
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { panelsOf } from "../../helpers/page/panels.ts";
import { tabNamed } from "../../helpers/page/tab-strip.ts";
import { button, emptyThread } from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

journey(
  "an incognito page leaves nothing on the disk",
  async ({ desktop, expect, onTestFinished }) => {
    const ad = `http://ads.localhost:${new URL(desktop.serviceUrl).port}/banner.svg`;
    const site = createServer(({ url }, response) => {
      const isIcon = url === "/icon.svg";
      const fields = url === "/small.txt" ? { "Content-Disposition": "attachment" } : {};
      response.writeHead(200, {
        "Content-Type": isIcon ? "image/svg+xml" : "text/html",
        ...fields,
      });
      if (isIcon) response.end('<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>');
      else response.end(`<title>Quiet</title><link rel="icon" href="icon.svg"><img src="${ad}">`);
    });
    onTestFinished(() => void site.close());
    await once(site.listen(0, "127.0.0.1"), "listening");
    const host = "hush-hush.localhost";
    const address = `http://${host}:${(site.address() as AddressInfo).port}`;

    await desktop.storeAccount();
    const page = await desktop.start();
    await emptyThread(page).waitFor();
    const visit = (path: string) =>
      page.evaluate(
        (url) => window.__TOVANE_RUNTIME__?.browser.openUrl({ url, incognito: true }),
        address + path,
      );
    const tabId = await visit("/");
    await tabNamed(page, "Quiet").waitFor();
    await page.evaluate(async (tabId) => {
      await window.tovane?.siteInfo?.setPermission(tabId ?? "", "camera", "allow");
    }, tabId);
    await expect.poll(() => button(page, "Shields").textContent()).toBe("1");
    await page.evaluate(() => {
      const { sidebarPins, work } = window.__TOVANE_RUNTIME__?.panes ?? {};
      if (work?.activeTab) sidebarPins?.pinConfig(work.activeTab.config, "Pin");
    });
    await page.getByText("Pin", { exact: true }).waitFor();
    await visit("/small.txt");
    await (await panelsOf(page)).getByText("small.txt").waitFor();
    await desktop.quit();
    // Some files have each letter in two bytes.
    const pattern = [...host].join("\\x00?");
    const search = () => execFileSync("grep", ["-rlaP", pattern, desktop.folder]);
    expect(search).toThrow(expect.objectContaining({ status: 1 }));
  },
);
