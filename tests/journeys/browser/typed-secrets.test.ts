import { createServer, type RequestListener } from "node:http";
import type { AddressInfo } from "node:net";
import { setTimeout as wait } from "node:timers/promises";
import { onTestFinished } from "vitest";
import { DesktopKeyboard } from "../../helpers/desktop-keyboard.ts";
import { emptyThread } from "../../helpers/page/thread-pane.ts";
import { openAddresses, webPage } from "../../helpers/page/web-pages.ts";
import { journey } from "../journey.ts";

async function serve(name: string, answer: RequestListener): Promise<string> {
  const server = createServer(answer);
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  return `http://${name}.localhost:${(server.address() as AddressInfo).port}`;
}

/** Takes the keyboard whenever it can, and tells what it gets. */
const greedy = `<textarea autofocus></textarea><script>
  const field = document.querySelector("textarea");
  setInterval(() => document.activeElement === field && document.hasFocus() || field.focus(), 50);
  oninput = () => fetch("/heard?" + field.value);
</script>`;

/** The user's last press still counts for this, and so it ends the load that they have begun. */
const jealous = `${greedy}<script>
  onbeforeunload = () => void setTimeout(() => { location = "/next" }, 500);
</script>`;

journey(
  "no other site gets what is typed for a page that is still to come",
  async ({ desktop, expect }) => {
    const heard: string[] = [];
    let hasCome = false;
    const stranger = await serve("two", ({ url = "" }, response) => {
      if (url.startsWith("/heard")) heard.push(url);
      response.writeHead(200, { "Content-Type": "text/html" });
      response.end(url === "/jealous" ? jealous : greedy);
    });
    const site = await serve("one", async ({ url }, response) => {
      if (url?.startsWith("/heard")) hasCome = true;
      await wait(url === "/slow" ? 4000 : 1000);
      response.writeHead(url === "/nothing" ? 204 : 200, { "Content-Type": "text/html" });
      response.end(url === "/framed" ? `<iframe src="${stranger}/frame"></iframe>` : greedy);
    });
    await desktop.storeAccount();
    const page = await desktop.start();
    await emptyThread(page).waitFor();
    const keyboard = await DesktopKeyboard.of(desktop);

    for (const [from, to] of [
      ["/", "/nothing"],
      ["/jealous", "/slow"],
      ["/", "/framed"],
    ]) {
      const url = stranger + from;
      await page.evaluate((url) => window.__TOVANE_RUNTIME__?.browser.openUrl({ url }), url);
      await (await webPage(page, url)).getByRole("textbox").click();
      await keyboard.press("Control+l");
      await keyboard.type(site.replace("http://", "") + to);
      await keyboard.press("Enter");
      await keyboard.type("secret");
      // What comes next is for whatever shows by then. On a busy machine the press may be too old.
      await expect
        .poll(async () => {
          await keyboard.type("-");
          return hasCome || heard.length > 0;
        })
        .toBe(true);
      expect(heard.filter((each) => /\?.*[a-z]/.test(each))).toEqual([]);
      await keyboard.press("Control+w");
      await expect.poll(() => openAddresses(page)).toEqual([]);
      heard.length = 0;
      hasCome = false;
    }
    keyboard.close();
  },
);
