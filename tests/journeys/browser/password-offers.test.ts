import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { onTestFinished } from "vitest";
import { DesktopKeyboard } from "../../helpers/desktop-keyboard.ts";
import { panelsOf } from "../../helpers/page/panels.ts";
import { emptyThread } from "../../helpers/page/thread-pane.ts";
import { openAddresses } from "../../helpers/page/web-pages.ts";
import { journey } from "../journey.ts";

const form = (purpose: string) =>
  `<form method="post"><label>Name<input name="login"></label>
  <label>Password<input type="password" autocomplete="${purpose}"></label><button>OK</button></form>`;

/** Thanks for each form. */
async function serveForms(): Promise<(host: string, path: string) => string> {
  const server = createServer(({ method, url }, response) => {
    response.writeHead(200, { "Content-Type": "text/html" });
    const asked = form(url === "/sign-up" ? "new-password" : "current-password");
    response.end(method === "POST" ? "<h1>Welcome</h1>" : asked);
  });
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const { port } = server.address() as AddressInfo;
  return (host, path) => `http://${host}.localhost:${port}${path}`;
}

journey(
  "a suggested password gets into the vault long after its page has gone",
  async ({ desktop, expect }) => {
    const site = await serveForms();
    await desktop.storeAccount({ spaces: ["Home", "Work"] });
    const page = await desktop.start();
    await emptyThread(page).waitFor();
    const open = (url: string) =>
      page.evaluate((url) => window.__TOVANE_RUNTIME__?.browser.openUrl({ url }), url);
    await open(site("shop", "/sign-up"));
    const view = await desktop.view();
    const panels = await panelsOf(page);
    const keyboard = await DesktopKeyboard.of(desktop);
    const choose = async (name: RegExp) => {
      await panels.getByRole("option", { name }).waitFor();
      // Until then a press there could be the second of a double click.
      await page.waitForTimeout(600);
      await panels.getByRole("option", { name }).click();
    };

    await view.getByLabel("Name").click();
    await keyboard.type("ada");
    const password = view.getByLabel("Password");
    await password.click();
    await choose(/suggested/);
    await expect.poll(() => password.inputValue()).not.toBe("");
    const suggested = await password.inputValue();
    await view.getByRole("button").click();
    await view.getByText("Welcome").click();
    await view.goto(site("mail", "/sign-in"));
    await view.getByLabel("Name").click();
    await keyboard.press("Control+w");
    await expect.poll(() => openAddresses(page)).toEqual([]);
    const offer = panels.getByRole("dialog", { name: "Save password for shop.localhost?" });
    await offer.waitFor();
    const enterOther = () =>
      page.evaluate(async () => {
        const { space } = window.__TOVANE_RUNTIME__ ?? {};
        const other = space?.spaces.find(({ id }) => id !== space.currentSpaceId);
        await space?.setCurrentSpace(other?.id ?? null);
      });
    await enterOther();
    await page.evaluate(() => window.__TOVANE_RUNTIME__?.passwordFill.toggleEnabled());
    await offer.waitFor({ state: "detached" });
    await enterOther();
    await offer.getByRole("button", { name: "Save" }).click();
    await offer.waitFor({ state: "detached" });

    await open(site("shop", "/sign-in"));
    const next = await desktop.view();
    await next.getByLabel("Name").click();
    await panels.getByRole("status").getByText("Saved logins").waitFor();
    await keyboard.press("ArrowDown");
    await panels.getByRole("status").getByText("ada").waitFor();
    await choose(/ada/);
    await expect.poll(() => next.getByLabel("Password").inputValue()).toBe(suggested);
    keyboard.close();
  },
);
