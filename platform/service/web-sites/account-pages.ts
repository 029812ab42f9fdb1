/*
 * Answers the requests of the account pages, putting each content into the page of the site that
 * was asked for. No accounts are stored: a name and a password other than the refused one are
 * enough, and the name then lives in a cookie. Signing in, the steps and signing up share
 * `signIn`, which sets that cookie. Where a form succeeds the browser is mostly sent on, and where
 * it fails the form returns with a note.
 */
import { createHmac } from "node:crypto";
import { type Context, Hono } from "hono";
import { deleteCookie, getCookie, setCookie } from "hono/cookie";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import {
  challengeFrames,
  challengePage,
  checkoutPage,
  codePage,
  passwordPage,
  signedInPage,
  signInPage,
  signUpPage,
  stepsPage,
} from "./account-forms.ts";
import { type PageContent, type Site, sitePage } from "./site-page.ts";

const userCookie = "user";
const wrongPassword = "wrong";

/** What an authenticator knows as "JBSWY3DPEHPK3PXP". */
const codeKey = Buffer.from("48656c6c6f21deadbeef", "hex");
/**
 * As the period before counts too, a code holds for 30 to 60 seconds after it is read.
 */
const codePeriodMs = 30_000;

/** Where a browser signs in, and what sites ask of it besides. A site knows its visitor by a cookie alone. */
export function accountPages(
  { clock }: Pick<ServiceParts, "clock">,
  siteOf: (c: Context) => Site,
): Hono<ServiceEnv> {
  const show = (c: Context, content: PageContent) => c.html(sitePage(siteOf(c), content));
  const sentTo = async (c: Context) => new URLSearchParams(await c.req.text());
  /** Whether it has worked. */
  const signIn = (c: Context, sent: URLSearchParams) => {
    // A name of blanks alone is trimmed to nothing and refused. The password is taken as typed.
    const name = sent.get("username")?.trim();
    const password = sent.get("password");
    if (!name || !password || password === wrongPassword) return false;
    setCookie(c, userCookie, name, { httpOnly: true, sameSite: "Lax" });
    return true;
  };

  return new Hono<ServiceEnv>()
    .get("/sign-in", (c) => {
      const user = getCookie(c, userCookie);
      return show(c, user ? signedInPage(user) : signInPage());
    })
    .post("/sign-in", async (c) => {
      const sent = await sentTo(c);
      // With 303 the browser fetches the next page by GET, so reloading it doesn't send the
      // password again.
      if (signIn(c, sent)) return c.redirect("/sign-in", 303);
      return show(c, signInPage(sent.get("username") ?? "", "This password is wrong."));
    })
    .post("/sign-out", (c) => {
      deleteCookie(c, userCookie);
      return c.redirect("/sign-in", 303);
    })

    .get("/steps", (c) => show(c, stepsPage))
    .post("/steps", async (c) => c.body(null, signIn(c, await sentTo(c)) ? 204 : 401))

    .get("/sign-up", (c) => show(c, signUpPage()))
    .post("/sign-up", async (c) => {
      const sent = await sentTo(c);
      const isRepeated = sent.get("password") === sent.get("repeated");
      // When the passwords differ `signIn` isn't reached, so no cookie is set.
      if (isRepeated && signIn(c, sent)) return c.redirect("/sign-in", 303);
      const note = isRepeated ? "Choose another password." : "These are two different passwords.";
      return show(c, signUpPage(sent.get("username") ?? "", note));
    })

    .get("/password", (c) => {
      // `?changed` has no value and reads as "", so it must be compared with undefined.
      const hasChanged = c.req.query("changed") !== undefined;
      return show(c, passwordPage(hasChanged ? "Your password has changed." : undefined));
    })
    .post("/password", async (c) => {
      const sent = await sentTo(c);
      if (sent.get("old") !== wrongPassword) return c.redirect("/password?changed", 303);
      return show(c, passwordPage("The old password is wrong."));
    })

    .get("/code", (c) => show(c, codePage()))
    .post("/code", async (c) => {
      const code = (await sentTo(c)).get("code") ?? "";
      const period = Math.floor(clock.now() / codePeriodMs);
      // A code that was read a moment ago still holds.
      const isRight = [period, period - 1].some((each) => codeAt(each) === code);
      return show(c, codePage(isRight ? "This code is right." : "This code is wrong."));
    })

    .get("/checkout", (c) => show(c, checkoutPage([])))
    .post("/checkout", async (c) => show(c, checkoutPage([...(await sentTo(c))])))

    .get("/challenge", (c) => show(c, challengePage))
    .get("/challenge/question", (c) => c.html(challengeFrames.question))
    .get("/challenge/badge", (c) => c.html(challengeFrames.badge));
}

/**
 * Computes a time-based one-time password as authenticator apps do: the period, as eight bytes
 * with the highest first, is signed with the shared key, and six digits are taken from the
 * signature.
 */
function codeAt(period: number): string {
  const counter = Buffer.alloc(8);
  counter.writeBigUInt64BE(BigInt(period));
  const signed = createHmac("sha1", codeKey).update(counter).digest();
  // The low four bits of the last byte say where to read: 0x5a gives 10. At most that is 15, so
  // the four bytes stay within the 20 of SHA-1. The mask drops the top bit.
  const number = signed.readUInt32BE((signed.at(-1) ?? 0) & 0xf) & 0x7fffffff;
  // 1,234,004,217 leaves 4217, which is padded to "004217".
  return String(number % 1_000_000).padStart(6, "0");
}
