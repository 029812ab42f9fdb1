import { type Context, Hono } from "hono";
import { z } from "zod";
import { isAskedByOwner, ownerOnly } from "../computers/reach.ts";
import type { ServiceEnv } from "../env.ts";
import { refuseForeignPages } from "../origins.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal, readBody } from "../refusal.ts";
import { idTokenCheck, providerNames } from "./providers.ts";
import { bearerOf } from "./require-identity.ts";
import { emailAddress, type User } from "./users.ts";

const codeRequest = z.object({ email: emailAddress });

const codeSignIn = z.object({ email: emailAddress, otp: z.string() });

const socialSignIn = z.object({
  provider: z.enum(providerNames),
  idToken: z.object({ token: z.string(), nonce: z.string().optional() }),
});

const noAddress = "Enter a valid email address";

/** How sessions begin and end, and what their tokens are good for. */
export function signInRoutes(parts: ServiceParts): Hono<ServiceEnv> {
  const { clock, codes, database, members, settings, spaces, tokens, users } = parts;
  const checks = {
    google: idTokenCheck(settings.providers.google, clock),
    apple: idTokenCheck(settings.providers.apple, clock),
  };

  const ownPagesOnly = refuseForeignPages(settings.pageOrigins);

  const profileOf = (user: User) => ({ ...user, spaces: spaces.summariesOf(user.id) });

  const signIn = (email: string) =>
    database.transaction(() => {
      const user = users.ofAddress(email);
      members.accept(user);
      return { user: profileOf(user), session: { token: users.startSession(user.id) } };
    });

  const sessionUser = (c: Context) => {
    const user = users.bySession(bearerOf(c));
    if (!user) throw new Refusal(401, "This session has ended.");
    c.header("Cache-Control", "no-store");
    return user;
  };

  return new Hono<ServiceEnv>()
    .use("/send-code", ownPagesOnly)
    .use("/sign-in/*", ownPagesOnly)
    .post("/send-code", async (c) => {
      codes.send((await readBody(c, codeRequest, noAddress)).email);
      // No mail is sent.
      return c.json({ codePage: (await isAskedByOwner(c)) ? "/dev/inbox" : null });
    })
    .post("/sign-in/email-otp", async (c) => {
      const { email, otp } = await readBody(c, codeSignIn, noAddress);
      const isRight = codes.redeem(email, otp, await isAskedByOwner(c));
      if (!isRight) throw new Refusal(401, "Wrong or expired code");
      return c.json(signIn(email));
    })
    .post("/sign-in/social", ownerOnly, async (c) => {
      // The providers are stand-ins, which vouch for any address.
      const { provider, idToken } = await readBody(c, socialSignIn);
      const email = await checks[provider](idToken.token, idToken.nonce);
      if (!email) throw new Refusal(401, "This sign-in could not be confirmed. Please try again.");
      return c.json(signIn(email));
    })
    .get("/token", async (c) => c.json({ token: await tokens.sign(sessionUser(c).id) }))
    .get("/get-session", (c) => c.json({ user: profileOf(sessionUser(c)) }))
    .post("/sign-out", (c) => {
      users.endSession(bearerOf(c));
      return c.json({});
    });
}
