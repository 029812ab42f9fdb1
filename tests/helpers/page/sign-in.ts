import type { Page } from "playwright-core";
import type { SentCode } from "#platform/service/auth/sign-in-codes.ts";
import { ask, signInByCode } from "#platform/service/test-requests.ts";
import type { SpaceSummary } from "#shared/types/accounts.ts";
import { waitForSync } from "./local-database.ts";

export interface TestAccount {
  /** The address of the service, or of the development server in front of it. */
  url: string;
  email: string;
  userId: string;
  sessionToken: string;
  /** The first of its spaces; empty without one. */
  spaceId: string;
  spaces: SpaceSummary[];
}

export interface SignInOptions {
  /** A fresh address unless given. That of another account signs it in on a second browser. */
  email?: string;
  /** The names of spaces to make. A fresh address gets "Home" unless this says otherwise. */
  spaces?: string[];
  /** Where the pages are, if not at the base address of the browser profile. */
  url?: string;
}

/**
 * Opens the program as a signed-in user, without the forms, and waits until it is in step with the
 * service. Further tabs of the same browser profile need only `openSignedIn`.
 */
export async function signIn(page: Page, options: SignInOptions = {}): Promise<TestAccount> {
  const account = await storeAccount(page, options);
  await openSignedIn(page, account.url);
  return account;
}

export async function openSignedIn(page: Page, url = "/") {
  await page.goto(url);
  await waitForSync(page);
}

/** Leaves in the browser what a sign-in leaves. The next page of the program opens as this account. */
export async function storeAccount(page: Page, options: SignInOptions = {}): Promise<TestAccount> {
  const { email = `${crypto.randomUUID().slice(0, 13)}@test.example` } = options;
  // A page of the program's origin that starts nothing.
  const address = options.url ? new URL("/dev/inbox", options.url).href : "/dev/inbox";
  // The page that follows a log-out may load in its place.
  await page.goto(address).catch(() => page.goto(address));
  const url = new URL(page.url()).origin;
  for (const name of options.spaces ?? (options.email ? [] : ["Home"])) {
    await ask(url, "POST /dev/spaces", { email, name });
  }
  const { user, session } = await signInByCode(url, email);
  const { id, spaces } = user;
  await page.evaluate(
    ([account, token]) => {
      const prefix = "tovane_local_web_";
      const known: { id: string }[] = JSON.parse(localStorage.getItem(`${prefix}accounts`) ?? "[]");
      const accounts = [...known.filter((other) => other.id !== account.id), account];
      localStorage.setItem(`${prefix}token_${account.id}`, token);
      localStorage.setItem(`${prefix}accounts`, JSON.stringify(accounts));
      localStorage.setItem(`${prefix}attached_user`, account.id);
      sessionStorage.removeItem(`${prefix}attached_user`);
      const last = { type: "user", userId: account.id };
      localStorage.setItem("last_active_session", JSON.stringify(last));
    },
    [{ id, email, addedAt: Date.now(), spaces }, session.token] as const,
  );
  const spaceId = spaces[0]?.id ?? "";
  return { url, email, userId: id, sessionToken: session.token, spaceId, spaces };
}

/** For requests in the name of the account. */
export async function apiTokenOf({ sessionToken, url }: TestAccount): Promise<string> {
  return (await ask(url, "GET /auth/token", null, sessionToken)).body.token;
}

/** Goes through the form's first step by the keyboard alone, and reads the code in the inbox. */
export async function askForCode(page: Page, email: string): Promise<string> {
  await page.locator("input[type=email]:focus").waitFor();
  await page.keyboard.type(`${email}\n`);
  await page.getByText(`It shows the code for ${email} here:`).waitFor();
  const inbox: SentCode[] = (await ask(new URL(page.url()).origin, "GET /dev/inbox")).body;
  return inbox.find((sent) => sent.email === email)?.code ?? "";
}

export async function enterCode(page: Page, code: string) {
  await page.locator("input[inputmode=numeric]:focus").fill(code);
  await page.keyboard.press("Enter");
}
