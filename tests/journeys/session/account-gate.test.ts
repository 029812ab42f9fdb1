/*
 * Takes accounts through their whole life in the browser: signing in by code or provider,
 * switching, logging out, removal and deletion. Most journeys act through the page and then check
 * two other places as well, the service's answer to the session token and the account's database
 * on the device. Addresses are made up anew for each use, so journeys don't meet each other's
 * accounts. An address that was given a space beforehand lands in the shell after signing in,
 * whereas a fresh one is first asked how it heard of the program.
 */
import type { Page } from "playwright-core";
import { expect, inject } from "vitest";
import { ask } from "#platform/service/test-requests.ts";
import { breakDatabase, hasDatabase, waitForSync } from "../../helpers/page/local-database.ts";
import { openSettings } from "../../helpers/page/settings-page.ts";
import {
  accountButton,
  chooseInAccountMenu,
  openSpace,
  signedInAddress,
} from "../../helpers/page/sidebar.ts";
import {
  askForCode,
  enterCode,
  openSignedIn,
  signIn,
  storeAccount,
  type TestAccount,
} from "../../helpers/page/sign-in.ts";
import { messageBox, textIn } from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

const url = inject("serviceUrl");

const freshAddress = () => `${crypto.randomUUID().slice(0, 13)}@test.example`;
const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true });
const menuItem = (page: Page, name: string) => page.getByRole("menuitem", { name, exact: true });
const group = (page: Page, email: string) => page.getByRole("region", { name: email });

async function addressWithSpace(name: string): Promise<string> {
  const email = freshAddress();
  await ask(url, "POST /dev/spaces", { email, name });
  return email;
}

/**
 * The space shows that the shell is filled, the address that it belongs to the right account. The
 * layer over it must be gone too before a journey goes on.
 */
async function waitForShell(page: Page, email: string, spaceName: string) {
  await openSpace(page, spaceName).waitFor();
  expect(await signedInAddress(page)).toBe(email);
  await page.locator(".boot-gate-layer").first().waitFor({ state: "detached" });
}

async function openGate(page: Page) {
  await chooseInAccountMenu(page, "Switch account", "Manage accounts");
  await page.getByText("Welcome back").waitFor();
}

/**
 * The popup is awaited from before the click, so that it can't open unnoticed.
 */
async function openProvider(page: Page, name: string): Promise<Page> {
  const opened = page.waitForEvent("popup");
  await button(page, `Continue with ${name}`).click();
  const popup = await opened;
  await popup.getByLabel("Email address").waitFor();
  return popup;
}

/** The window may be gone before the click has been confirmed. */
async function leaveProviderBy(popup: Page, label: string) {
  await Promise.all([
    popup.waitForEvent("close"),
    button(popup, label)
      .click()
      .catch(() => {}),
  ]);
}

/**
 * Gives 200 while the service knows the session, and 401 once it has ended.
 */
async function tokenStatus({ sessionToken }: TestAccount): Promise<number> {
  return (await ask(url, "GET /auth/token", null, sessionToken)).status;
}

journey("signs a new address in by its code, after a wrong one", async ({ page }) => {
  await page.goto("/");
  const code = await askForCode(page, freshAddress());
  const field = page.getByLabel("Verification code");

  // The paste has to replace this 9. Of "12-34 56 78" the digits are 12345678, and the first six
  // stay: "123456".
  await field.fill("9");
  await field.evaluate((input) => {
    const clipboardData = new DataTransfer();
    clipboardData.setData("text/plain", "12-34 56 78");
    input.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true }));
  });
  expect(await field.inputValue()).toBe("123456");

  // Picks a code that is surely wrong, even if the right one happens to be "000000".
  await enterCode(page, code === "000000" ? "111111" : "000000");
  expect(await page.getByRole("alert").textContent()).toBe("Wrong or expired code");
  // The wrong digits are selected, so that the next ones replace them.
  await page.locator("input[inputmode=numeric]:focus").waitFor();
  // The line break presses Enter, which sends the code.
  await page.keyboard.type(`${code}\n`);
  await page.getByRole("heading", { name: "How did you hear about Tovane?" }).waitFor();
});

journey("what is typed right after the code is for the first message", async ({ page, expect }) => {
  const email = await addressWithSpace("Home");
  await page.goto("/");
  const code = await askForCode(page, email);
  await page.locator("input[inputmode=numeric]:focus").waitFor();
  // Everything is typed in one go, so "Hello" follows while the sign-in is still under way, and
  // none of it may be lost or end up in the code field.
  await page.keyboard.type(`${code}\nHello`);
  await expect.poll(() => textIn(messageBox(page))).toBe("Hello");
});

for (const provider of ["Google", "Apple"]) {
  journey(`signs in with ${provider}, and lets the user think again`, async ({ page }) => {
    const email = await addressWithSpace("Home");
    await page.goto("/");

    // Two ways to give up: the provider's own button, and closing its window. Both must return the
    // focus to the address field and show no error.
    const leavings = [(popup: Page) => leaveProviderBy(popup, "Cancel"), (p: Page) => p.close()];
    for (const leave of leavings) {
      await leave(await openProvider(page, provider));
      await page.locator("input[type=email]:focus").waitFor();
      expect(await page.getByRole("alert").count()).toBe(0);
    }

    // After two attempts were dropped, a third must still work.
    const popup = await openProvider(page, provider);
    await popup.getByLabel("Email address").fill(email);
    await leaveProviderBy(popup, "Sign in");
    await waitForShell(page, email, "Home");
  });
}

journey("lets no other origin take part in a sign-in", async ({ context, page }) => {
  // An origin that isn't allowed is refused before the provider comes into play.
  const query = "nonce=n&codeChallenge=c&returnOrigin=https://example.org";
  expect((await fetch(`${url}/auth/google-desktop?${query}`)).status).toBe(400);

  // The provider's true answer is caught on its way, and passed on by a page of another origin.
  await context.route("**/auth/apple/done", (route) => {
    // The token travels in the fragment of the address, from which the other page reads it without
    // its leading "#".
    const idToken = new URLSearchParams(route.request().postData() ?? "").get("id_token");
    const body = `<script>location = "http://elsewhere.test/#${idToken}"</script>`;
    return route.fulfill({ contentType: "text/html", body });
  });
  await context.route("http://elsewhere.test/", (route) => {
    const message = `{ type: "tovane-apple-id-token", idToken: location.hash.slice(1) }`;
    const body = `<script>opener.postMessage(${message}, "*")</script>`;
    return route.fulfill({ contentType: "text/html", body });
  });
  const attempts: string[] = [];
  // Collects the requests that would complete a sign-in; the list has to stay empty.
  page.on("request", (sent) => sent.url().includes("/sign-in/") && attempts.push(sent.url()));

  await page.goto("/");
  const popup = await openProvider(page, "Apple");
  // The promise is made before the popup is used and awaited later, so that the message can't
  // arrive before its listener.
  const arrived = page.evaluate(
    () => new Promise((done) => addEventListener("message", ({ data }) => done(data.idToken))),
  );
  await popup.getByLabel("Email address").fill(freshAddress());
  await button(popup, "Sign in").click();
  // An encoded JSON token starts with "ey". This shows that a real token reached the page, so the
  // empty list below means that it was turned down.
  expect(await arrived).toMatch(/^ey/);
  await popup.close();
  await page.locator("input[type=email]:focus").waitFor();
  expect(attempts).toEqual([]);
});

journey("keeps two accounts side by side, and changes between them", async ({ page }) => {
  const anna = await signIn(page, { spaces: ["Atelier", "Bakery"] });
  const ben = await addressWithSpace("Club");
  await openGate(page);
  // Leaving the gate by Escape keeps the session, as the gate can be opened again from the same
  // account menu.
  await page.keyboard.press("Escape");
  await page.getByText("Welcome back").waitFor({ state: "detached" });

  await openGate(page);
  await button(page, "Add user account").click();
  await enterCode(page, await askForCode(page, ben));
  await waitForShell(page, ben, "Club");

  await openGate(page);
  await group(page, ben).getByRole("button", { name: "Club" }).waitFor();
  // Choosing a space of the other account changes account and space in one step, and the reload
  // must keep both.
  await group(page, anna.email).getByRole("button", { name: "Bakery" }).click();
  await waitForShell(page, anna.email, "Bakery");
  await page.reload();
  await waitForShell(page, anna.email, "Bakery");
});

journey("a reload keeps a tab's account; a new tab takes the last", async ({ context, page }) => {
  const anna = await signIn(page, { spaces: ["Atelier"] });
  // Both tabs share one context and so its storage; Ben is the last to sign in there.
  const ben = await signIn(await context.newPage(), { spaces: ["Club"] });
  const third = await context.newPage();
  await third.goto("/");
  await waitForShell(third, ben.email, "Club");
  // The first tab is still Anna's, although Ben's account was used later.
  await page.reload();
  await waitForShell(page, anna.email, "Atelier");
});

journey("logs out one account at a time, here and at the service", async ({ page }) => {
  // Anna's account is merely stored, while Ben and Cleo sign in one after the other, so Cleo's is
  // in use.
  const anna = await storeAccount(page, { spaces: ["Atelier"] });
  const ben = await signIn(page, { spaces: ["Club"] });
  const cleo = await signIn(page, { spaces: ["Studio"] });
  const confirm = async () => {
    await menuItem(page, "Log out").click();
    // Logging out reloads the page, so the load is awaited from before the click that confirms.
    const reloaded = page.waitForEvent("load");
    await page.getByRole("dialog").getByRole("button", { name: "Log out" }).click();
    await reloaded;
  };
  expect(await hasDatabase(page, ben)).toBe(true);

  // Another account than the one in use, from its row at the gate.
  await openGate(page);
  await button(page, `Options for ${ben.email}`).click();
  await confirm();
  // Ben's session and database are gone, and Cleo's, checked next, are untouched.
  expect([await tokenStatus(ben), await hasDatabase(page, ben)]).toEqual([401, false]);
  expect([await tokenStatus(cleo), await hasDatabase(page, cleo)]).toEqual([200, true]);

  await button(page, "Studio").click();
  await waitForShell(page, cleo.email, "Studio");
  await accountButton(page).click();
  await confirm();
  expect([await tokenStatus(cleo), await hasDatabase(page, cleo)]).toEqual([401, false]);

  // An account that was logged out keeps its row at the gate until it is removed.
  await button(page, `Options for ${ben.email}`).click();
  await menuItem(page, "Remove").click();
  await page.getByRole("dialog").getByRole("button", { name: "Remove" }).click();
  await group(page, ben.email).waitFor({ state: "detached" });
  await button(page, "Atelier").click();
  await waitForShell(page, anna.email, "Atelier");
  await accountButton(page).click();
  await confirm();
  // With no account signed in any more, the gate itself is what remains.
  await page.getByText("Choose an account to continue").waitFor();
});

journey(
  "asks for a new sign-in when the service has ended the session, and removes all of the account",
  async ({ page, expect }) => {
    const account = await storeAccount(page);
    const { email, sessionToken } = account;
    await openSignedIn(page);
    // Ends the session at the service directly, so the page learns of it only by its reload.
    await ask(url, "POST /auth/sign-out", {}, sessionToken);
    await page.reload();
    await expect.poll(() => page.getByLabel("Email").inputValue()).toBe(email);

    await button(page, "Back").click();
    await button(page, `Options for ${email}`).click();
    await menuItem(page, "Remove").click();
    // The menu entry alone deletes nothing; the database must survive until the dialog is
    // confirmed.
    expect(await hasDatabase(page, account)).toBe(true);
    await page.getByRole("dialog").getByRole("button", { name: "Remove" }).click();
    await group(page, email).waitFor({ state: "detached" });
    // Polled, as the database may go a little later than the row.
    await expect.poll(() => hasDatabase(page, account)).toBe(false);
  },
);

journey("signs in by the dialog that a feature asks for", async ({ page }) => {
  const email = await addressWithSpace("Home");
  await page.goto("/");
  await page.getByLabel("Email").waitFor();
  // Only the desktop program has a shell without an account, which the dialog stands over.
  await page.evaluate(() => {
    // Object.assign changes the runtime object itself and returns it, so the page's own code sees
    // the flag as well.
    const { accountGate, session } = Object.assign(window.__TOVANE_RUNTIME__ ?? {}, {
      hasSignedOutShell: true,
    }) as NonNullable<typeof window.__TOVANE_RUNTIME__>;
    // The gate and its cover are put away first, which leaves the dialog as the way to sign in.
    accountGate.show();
    accountGate.hide();
    accountGate.setCoverVisible(false);
    session.requireAuth({ title: "Sign in to share", subtitle: "It takes a minute" });
  });
  await page.getByRole("dialog").getByText("Sign in to share").waitFor();
  await enterCode(page, await askForCode(page, email));
  await waitForShell(page, email, "Home");
  await waitForSync(page);
  // The dialog has to close by itself after the sign-in.
  expect(await page.getByRole("dialog").count()).toBe(0);
});

journey("stays in its session when the gate's code cannot be fetched", async ({ page }) => {
  // The route is set before the page loads, so the gate's code can't have been fetched earlier.
  await page.route("**/account-gate-page-*.js", (route) => route.abort());
  const { email } = await signIn(page);
  await chooseInAccountMenu(page, "Switch account", "Manage accounts");
  await page.getByText("Couldn't load your accounts").waitFor();
  // The failure shows a message, but account and space stay as they were.
  await waitForShell(page, email, "Home");
});

journey("deletes an account whose address is typed, with a space and without", async ({ page }) => {
  const account = await signIn(page);
  const { email } = account;
  // The field is labelled with the very address that has to be typed.
  const address = page.getByRole("dialog").getByLabel(email);
  await openSettings(page);
  await button(page, "Delete account").click();
  await address.fill("somebody@test.example");
  await page.keyboard.press("Enter");
  await page.getByRole("alert").getByText("Email did not match").waitFor();
  // A leading space and capitals don't count as a difference.
  await address.fill(` ${email.toUpperCase()}`);
  await page.keyboard.press("Enter");

  // Nothing on the device offers the account any more.
  const code = await askForCode(page, email);
  expect([await tokenStatus(account), await hasDatabase(page, account)]).toEqual([401, false]);
  await enterCode(page, code);
  // The same address is now treated as new, which shows that the account was really deleted. This
  // step offers the deletion too, and it is used for the address typed without a space.
  await page.getByRole("heading", { name: "How did you hear about Tovane?" }).waitFor();
  await button(page, "Delete account").click();
  await address.fill(email);
  await page.keyboard.press("Enter");
  await page.locator("input[type=email]:focus").waitFor();
});

journey("lets a user log out whose database is broken, and sign in anew", async ({ page }) => {
  const account = await signIn(page);
  await page.goto("/dev/inbox");
  // The database is broken while another page is open, so the app meets the damage when it starts
  // at "/".
  await breakDatabase(page, account);
  await page.goto("/");
  await page.getByText("Something went wrong").waitFor();
  await page.getByRole("button", { name: "More options" }).click();
  await page.getByRole("menuitem", { name: "Log out" }).click();
  // What was not yet sent can't be saved from a broken database, so the user has to confirm a
  // second time.
  await page.getByText("can't be read, and would be lost").waitFor();
  await page.getByRole("button", { name: "Log out anyway" }).click();

  await page.getByText("Choose an account to continue").waitFor();
  expect(await hasDatabase(page, account)).toBe(false);
  await page.getByRole("button", { name: "Add user account" }).click();
  await enterCode(page, await askForCode(page, account.email));
  await openSpace(page, "Home").waitFor();
  // The new sign-in must end with a database that works and syncs.
  await waitForSync(page);
});
