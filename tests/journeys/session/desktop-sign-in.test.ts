/*
 * Signs in to the desktop program through providers whose pages open outside it or, in the last
 * journey, in a view of its own. The usual path is openForm, then leaveFor, which carries the
 * address the program asked to open into the test's browser, then signInAt on the provider's page;
 * the result is awaited in the program's client. New accounts come from addressWithSpace, which
 * must use the same service as the program under test.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { inject } from "vitest";
import { ask } from "#platform/service/test-requests.ts";
import type { DesktopProgram } from "../../helpers/desktop-program.ts";
import { panelsOf } from "../../helpers/page/panels.ts";
import { chooseInAccountMenu, openSpace, signedInAddress } from "../../helpers/page/sidebar.ts";
import { askForCode } from "../../helpers/page/sign-in.ts";
import { journey } from "../journey.ts";

const url = inject("serviceUrl");

const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true });

/**
 * Gives a fresh address a space through a development request, so that its sign-in lands in a
 * named space. The first 13 characters of a UUID are eight hex digits, a hyphen and four more
 * digits.
 */
async function addressWithSpace(name: string, service = url): Promise<string> {
  const email = `${crypto.randomUUID().slice(0, 13)}@test.example`;
  await ask(service, "POST /dev/spaces", { email, name });
  return email;
}

/** Answers the page of the sign-in form. */
async function openForm(client: Page): Promise<Page> {
  await button(client, "Sign in").click();
  const form = await panelsOf(client);
  await form.locator("input[type=email]:focus").waitFor();
  return form;
}

/** Chooses a provider, and opens its page where the system would: in a browser of its own. */
async function leaveFor(provider: string, form: Page, browser: Page, desktop: DesktopProgram) {
  // The length is taken before the click, so an address that is added at once still counts as new.
  // The loop has no limit of its own and ends otherwise only with the journey's time.
  const before = desktop.openedOutside.length;
  await button(form, `Continue with ${provider}`).click();
  while (desktop.openedOutside.length === before) await form.waitForTimeout(50);
  await browser.goto(desktop.openedOutside.at(-1) ?? "");
}

async function signInAt(provider: Page, email: string) {
  await provider.getByLabel("Email address").fill(email);
  await provider.keyboard.press("Enter");
}

journey(
  "signs in with Apple, also when the service stumbles",
  async ({ ownDesktop: desktop, ownService, page, expect }) => {
    const client = await desktop.start();
    const form = await openForm(client);
    const path = "/auth/desktop-sign-in/claim";
    // Five claims in a row fail with status 500, so the sign-in succeeds only if the program goes
    // on asking. The fault is set before the provider opens, and on the service that also holds
    // the account.
    await ask(ownService.url, "POST /dev/faults", { method: "POST", path, status: 500, times: 5 });
    await leaveFor("Apple", form, page, desktop);
    const email = await addressWithSpace("Home", ownService.url);
    await signInAt(page, email);
    await page.getByText("You can return to Tovane.").waitFor();
    await openSpace(client, "Home").waitFor();
    expect(await signedInAddress(client)).toBe(email);
  },
);

journey("signs in with Google in the system's browser", async ({ desktop, page, expect }) => {
  const client = await desktop.start();
  const form = await openForm(client);

  await leaveFor("Google", form, page, desktop);
  await button(page, "Cancel").click();
  await page.getByText("Sign-in was not completed. You can return to Tovane.").waitFor();

  // Its page is closed this time, of which nobody tells the program.
  await leaveFor("Google", form, page, desktop);
  // Kept so that the browser can return to this attempt after the form has gone another way.
  const abandoned = page.url();
  const mailed = await addressWithSpace("Mailed");
  // The field has to be usable again although the attempt at Google never reported an end.
  await form.locator("input[type=email]:enabled").focus();
  // The code is never entered. Asking for it is enough to make the program turn the abandoned
  // attempt away.
  const code = await askForCode(form, mailed);
  await page.goto(abandoned);
  // Listens before the sign-in, because the redirect back to the program may fail before a later
  // wait would begin.
  const refused = page.waitForEvent("requestfailed");
  await signInAt(page, await addressWithSpace("Abandoned"));
  expect((await refused).url()).toContain("/google-sign-in?");
  // Else this would come in the way of the next address.
  await page.waitForURL(/^chrome-error:/);

  await button(form, "Back").click();
  await leaveFor("Google", form, page, desktop);
  const email = await addressWithSpace("Home");
  await signInAt(page, email);
  await page.getByText("Signed in. You can return to Tovane.").waitFor();
  await openSpace(client, "Home").waitFor();
  expect(await signedInAddress(client)).toBe(email);
  expect(code).toMatch(/^\d{6}$/);
});

journey("no provider knows the last person after a log-out", async ({ desktop, expect }) => {
  // Gives two lines, the first being "x-scheme-handler/http=tovane-local.desktop". They make the
  // program itself the system's handler for web addresses, so the provider's page appears in
  // desktop.view() instead of openedOutside. The file is written before the program starts.
  const schemes = ["http", "https"].map(
    (scheme) => `x-scheme-handler/${scheme}=tovane-local.desktop\n`,
  );
  const settings = join(desktop.folder, "mimeapps.list");
  writeFileSync(settings, `[Default Applications]\n${schemes.join("")}`);
  const client = await desktop.start();
  const openProvider = async (form: Page) => {
    await button(form, "Continue with Google").click();
    const provider = await desktop.view();
    await provider.getByLabel("Email address").waitFor();
    return provider;
  };
  const provider = await openProvider(await openForm(client));
  // Leaves a mark in the storage of the provider's page. If that storage outlived the log-out, the
  // last line would read "anna" instead of null.
  await provider.evaluate(() => localStorage.setItem("account", "anna"));
  const email = await addressWithSpace("Home");
  await signInAt(provider, email);
  await openSpace(client, "Home").waitFor();
  await chooseInAccountMenu(client, "Log out");
  await button(await panelsOf(client), "Log out").click();
  await client.getByRole("region", { name: email }).getByText("Sign in").click();
  // This time the form is in the client itself and not in its panels, so the client is passed as
  // the form.
  const next = await openProvider(client);
  expect(await next.evaluate(() => localStorage.getItem("account"))).toBe(null);
});
