/*
 * Signs a new user up in Firefox, from the email address through the code to the first question,
 * by reading the page's text and entering what it asks for. It runs only where `firefox` is
 * truthy.
 */
import { randomUUID } from "node:crypto";
import { expect, inject, onTestFinished, test } from "vitest";
import { requestCode } from "#platform/service/test-requests.ts";
import { FirefoxPage, firefox } from "../../helpers/firefox.ts";

test.runIf(firefox)("a new user gets in with Firefox", { timeout: 120_000 }, async () => {
  const url = inject("serviceUrl");
  const page = await FirefoxPage.open(url);
  onTestFinished(page.close);
  const patiently = { timeout: 60_000 };
  const shows = (text: string) => expect.poll(() => page.text(), patiently).toContain(text);
  await shows("Enter your email");
  const email = `${randomUUID()}@test.example`;
  await page.enter(email);
  // The page shows the address before the code is requested and entered, so the code does not go
  // into the field for the email.
  await shows(email);
  await page.enter(await requestCode(url, email));
  await shows("How did you hear about Tovane?");
});
