import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { emptyThread } from "../../helpers/page/thread-pane.ts";
import { openAddresses } from "../../helpers/page/web-pages.ts";
import { journey } from "../journey.ts";

journey(
  "the menu of a web page saves it, shows its source, and keeps what it opens as private",
  async ({ desktop, expect }) => {
    const saved = join(desktop.folder, "page.mhtml");
    writeFileSync(join(desktop.folder, "bin", "zenity"), `#!/bin/sh\necho '${saved}'\n`, {
      mode: 0o755,
    });
    await desktop.storeAccount();
    const page = await desktop.start();
    await emptyThread(page).waitFor();
    const url = `${desktop.serviceUrl.replace("127.0.0.1", "one.localhost")}/`;
    const other = url.replace("one.", "two.");
    await page.evaluate(
      (url) => window.__TOVANE_RUNTIME__?.browser.openUrl({ url, incognito: true }),
      url,
    );
    const site = await desktop.view();
    const heading = site.getByRole("heading", { name: "Welcome" });

    await heading.click({ button: "right" });
    await desktop.chooseFromMenu("Save page as…");
    await expect.poll(() => existsSync(saved) && readFileSync(saved, "utf8")).toMatch("/picture");

    await site.getByRole("link", { name: "the next village" }).click({ button: "right" });
    await desktop.chooseFromMenu("Open link in new tab");
    await expect.poll(() => openAddresses(page)).toEqual([url, other]);
    await heading.click({ button: "right" });
    await desktop.chooseFromMenu("View page source");
    await expect.poll(() => openAddresses(page)).toEqual([url, other, `view-source:${url}`]);

    const shown = () =>
      page.evaluate(() => {
        const { browser, panes } = Object(window.__TOVANE_RUNTIME__);
        const { config } = panes.get("work").activeTab;
        const pages = [...browser.viewTabs.values()];
        return [config.url, pages.every(({ incognito }) => incognito)];
      });
    await expect.poll(shown).toEqual([`view-source:${url}`, true]);
  },
);
