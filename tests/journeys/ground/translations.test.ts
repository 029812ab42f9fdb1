/*
 * Checks that screens which are already open follow a change of language and keep what was typed.
 * The first journey walks through the screens in a made-up language and collects the texts that
 * lack its brackets, less known names and what the service itself said. The second sets German in
 * one desktop window, then looks for it in a dialog of another window and in the menu of a web
 * page.
 */
import { readFile } from "node:fs/promises";
import type { Page } from "playwright-core";
import {
  madeUpLocale,
  makeUpLanguage,
  textsWithoutBrackets,
} from "../../helpers/made-up-language.ts";
import { panelsOf } from "../../helpers/page/panels.ts";
import { openSettings } from "../../helpers/page/settings-page.ts";
import { accountButton } from "../../helpers/page/sidebar.ts";
import {
  button,
  emptyThread,
  openMainThread,
  send,
  waitForSavedReply,
} from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

/** Of people, products, keys and files, and those that the sample agent gives to things. */
const names =
  /^(Tovane|Home|Files|Samples|Office|root|Japanese|Scripts|\+.*|(Samples · )?\S+[@/.]\S+|Morning report|Show chart|Summarize|Every tool was called\.|(The )?[Ss]howcase .*)$/;

const integrations = new URL("../../../platform/service/catalog/catalog.json", import.meta.url);

/** What the service says stays English. */
async function hearService(page: Page): Promise<string[]> {
  // They can come to the page's worker, which nobody hears yet.
  const said = [await readFile(integrations, "utf8")];
  // The listener goes on filling the array after it has been returned, so callers must keep this
  // array and not a copy. It has to be attached before the page loads, or early answers are
  // missed.
  page.on("response", async (response) => {
    const type = response.headers()["content-type"] ?? "";
    if (type.startsWith("application/json")) said.push(await response.text().catch(() => ""));
  });
  return said;
}

/**
 * The attribute on the root element shows that the switch has reached the document. Without the
 * wait, the texts could be read in the language before.
 */
async function speak(page: Page, code: string) {
  await page.evaluate((code) => window.__TOVANE_RUNTIME__?.locale.setLocale(code), code);
  await page.locator(`html[lang=${code}]`).waitFor();
}

journey(
  "an open screen changes its language in place, with every text and nothing typed lost",
  async ({ context, page, expect }) => {
    await makeUpLanguage(context);
    const said = await hearService(page);
    const english: Record<string, string[]> = {};
    /** Some of a screen comes a little later. */
    const read = async (name: string) => {
      // Up to ten looks, 100 ms apart, give late texts about a second. Each look replaces the list
      // of the one before, so a text that is translated in time drops out, and what the last look
      // found stays.
      for (let looks = 0; looks < 10; looks++) {
        english[name] = (await textsWithoutBrackets(page)).filter(
          (text) => !names.test(text) && !said.some((answer) => answer.includes(text)),
        );
        if (!english[name].length) return;
        await page.waitForTimeout(100);
      }
    };
    const look = async (name: string) => {
      await speak(page, madeUpLocale);
      await read(name);
      // The steps between the looks find controls by their English names, such as "Home" or "New
      // API key".
      await speak(page, "en");
    };

    await page.goto("/");
    await page.getByLabel("Email").waitFor();
    await look("sign-in");
    await openMainThread(page);
    await send(page, "[mock:showcase]");
    await waitForSavedReply(page);
    await look("thread");
    for (const name of ["Home", "Drive", "Chats"]) {
      await button(page, name).first().click();
      await look(name);
    }
    await accountButton(page).click();
    await page.getByRole("menuitem").first().waitFor();
    await look("account menu");
    await page.keyboard.press("Escape");
    for (const key of ["Control+k", "Control+/", "Control+Shift+M"]) {
      await page.keyboard.press(key);
      await page.getByRole("dialog").or(page.getByRole("menu")).first().waitFor();
      await look(key);
      await page.keyboard.press("Escape");
    }
    for (const link of ["new", "vault", "agent", "customize"]) {
      await page.evaluate((link) => {
        const { actions, customize, panes } = window.__TOVANE_RUNTIME__ ?? {};
        if (link === "new" || link === "vault")
          panes?.navigation.openResource({ config: { type: link } });
        else if (link === "agent") actions?.openAutomations();
        else customize?.open();
      }, link);
      await look(link);
    }

    await openSettings(page);
    await look("settings");
    await button(page, "New API key").click();
    await page.keyboard.type("Imp");
    // The switch comes in the middle of a word. A field that was built anew or lost the keyboard
    // would not end up with "Import".
    await speak(page, madeUpLocale);
    await page.keyboard.type("ort");
    await expect.poll(() => page.locator("input:focus").inputValue()).toBe("Import");
    // The made-up language is still set, so this reads without switching.
    await read("dialog");

    // Compared at the end, so that a single run names every screen with leftovers, together with
    // their texts.
    expect(Object.entries(english).filter(([, texts]) => texts.length)).toEqual([]);
  },
);

journey(
  "another language also reaches the menu of a web page, and an open dialog of a second window",
  async ({ desktop, expect }) => {
    await desktop.storeAccount();
    const first = await desktop.start();
    await emptyThread(first).waitFor();
    // The same service under another host name, and so another origin than the address the program
    // was given.
    const url = `${desktop.serviceUrl.replace("127.0.0.1", "one.localhost")}/`;
    await first.evaluate((url) => window.__TOVANE_RUNTIME__?.browser.openUrl({ url }), url);
    const heading = (await desktop.view()).getByRole("heading", { name: "Welcome" });
    await heading.waitFor();

    await first.evaluate(() => window.tovane?.window?.create?.({} as never));
    const second = (await desktop.windows(2)).find((page) => page !== first) as Page;
    await emptyThread(second).waitFor();
    await second.evaluate(() => window.__TOVANE_RUNTIME__?.settings.open("members"));
    await button(second, "Invite member").click();
    const panels = await panelsOf(second);
    const field = panels.getByRole("dialog").getByRole("textbox");
    await field.fill("anna@");

    // The language is set in the first window, while the open dialog belongs to the second.
    await speak(first, "de");
    await button(panels, "Abbrechen").waitFor();
    expect(await field.inputValue()).toBe("anna@");
    await heading.click({ button: "right" });
    await desktop.chooseFromMenu("Neu laden");
  },
);
