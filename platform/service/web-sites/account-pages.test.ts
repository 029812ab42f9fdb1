/*
 * Sends requests straight to the routes, with no server or browser between. Nothing keeps cookies
 * or follows redirects here, so the tests read both from the headers and pass the cookie on by
 * hand.
 */
import { Hono } from "hono";
import { expect, test } from "vitest";
import { accountPages } from "./account-pages.ts";
import type { Site } from "./site-page.ts";

/**
 * The clock stands still, which keeps the one-time codes the same on each run. This instant lies
 * 20 seconds into period 56,666,666 of 30 seconds each.
 */
const clock = { now: () => 1_700_000_000_000, after: () => () => {}, pause: () => () => {} };
const site = new Hono().route(
  "/",
  accountPages({ clock }, () => ({ name: "One", colour: "green" }) as Site),
);

/** Posts the form of a page, and answers where that leads. */
async function send(path: string, fields: Record<string, string>) {
  const answer = await site.request(path, { method: "POST", body: new URLSearchParams(fields) });
  return { status: answer.status, to: answer.headers.get("Location"), page: await answer.text() };
}

test("a browser is signed in by its cookie until it signs out, and a wrong password brings the form back", async () => {
  // Apart from `send`, because this test needs the headers for the cookie.
  const signIn = (password: string) => {
    const body = new URLSearchParams({ username: "<ada>", password });
    return site.request("/sign-in", { method: "POST", body });
  };
  const refused = await signIn("wrong");
  expect([refused.status, refused.headers.get("Set-Cookie")]).toEqual([200, null]);
  // The note stands before the field, with line breaks between them, hence the `s` flag.
  expect(await refused.text()).toMatch(/This password is wrong.*value="&lt;ada&gt;"/s);

  const taken = await signIn("right");
  expect([taken.status, taken.headers.get("Location")]).toEqual([303, "/sign-in"]);
  // Only the part before the first semicolon is the cookie itself; the rest are attributes, which
  // a browser doesn't send back.
  const [cookie = ""] = taken.headers.get("Set-Cookie")?.split(";") ?? [];
  const account = await site.request("/sign-in", { headers: { Cookie: cookie } });
  expect(await account.text()).toContain("You are signed in as &lt;ada&gt;.");
  const left = await site.request("/sign-out", { method: "POST", headers: { Cookie: cookie } });
  // An age of zero makes a browser drop the cookie.
  expect(left.headers.get("Set-Cookie")).toContain("Max-Age=0");
});

test("other forms go on with what is right, and come back with what is not", async () => {
  const ada = { username: "ada", password: "new" };
  expect(await send("/steps", { ...ada, password: "wrong" })).toMatchObject({ status: 401 });
  expect(await send("/steps", ada)).toMatchObject({ status: 204 });
  const signUp = (repeated: string) => send("/sign-up", { ...ada, repeated });
  // Differs from "new", so the passwords are compared before anybody is signed in.
  expect((await signUp("nwe")).page).toContain("two different passwords");
  expect(await signUp("new")).toMatchObject({ to: "/sign-in" });
  const change = (old: string) => send("/password", { old, password: "new" });
  expect((await change("wrong")).page).toContain("The old password is wrong");
  expect(await change("right")).toMatchObject({ to: "/password?changed" });
});

// The right codes belong to the current period and the one before it. An empty code is wrong
// because a computed one has six digits.
test.each([
  ["324550", "right"],
  ["822542", "right"],
  ["968785", "wrong"],
  ["", "wrong"],
])("the one-time code %j is %s", async (code, verdict) => {
  expect((await send("/code", { code })).page).toContain(`This code is ${verdict}.`);
});
