import { randomUUID } from "node:crypto";
import { type Context, Hono } from "hono";
import { html } from "hono/html";
import { exportJWK, type GenerateKeyPairResult, generateKeyPair, SignJWT } from "jose";
import { z } from "zod";
import type { IdentityProvider } from "../auth/providers.ts";
import { hashOf } from "../auth/users.ts";
import type { Clock } from "../contract.ts";
import { plainPage } from "../plain-page.ts";
import { Refusal } from "../refusal.ts";

const algorithm = "ES256";

/** The second is the one that Google has. */
const authorizationPaths = ["/authorize", "/o/oauth2/v2/auth"];

/** Of codes and of id tokens. */
const lifetimeMs = 5 * 60_000;

const authorizationRequest = z.object({
  client_id: z.string(),
  redirect_uri: z.url({ protocol: /^http$/, hostname: /^(localhost|127\.0\.0\.1)$/ }),
  response_type: z.enum(["code", "code id_token"]),
  response_mode: z.literal("form_post").optional(),
  state: z.string().default(""),
  nonce: z.string().optional(),
  code_challenge: z.string().optional(),
});

type AuthorizationRequest = z.infer<typeof authorizationRequest>;

interface Grant extends AuthorizationRequest {
  email: string;
  expiresAt: number;
}

/** A provider of OpenID Connect that believes whoever types an address. */
export function fakeProvider(title: string, provider: IdentityProvider, clock: Clock): Hono {
  const { issuer, clientId, desktopClientId } = provider;
  const grants = new Map<string, Grant>();
  let keyPair: Promise<GenerateKeyPairResult> | undefined;
  const keys = () => {
    keyPair ??= generateKeyPair(algorithm);
    return keyPair;
  };

  const readRequest = (c: Context): AuthorizationRequest => {
    const request = authorizationRequest.safeParse(c.req.query());
    if (!request.success) throw new Refusal(400, z.prettifyError(request.error));
    if ([clientId, desktopClientId].includes(request.data.client_id)) return request.data;
    throw new Refusal(400, `${title} does not know the program that you come from.`);
  };

  const idTokenOf = async ({ email, nonce, client_id }: Grant) =>
    new SignJWT({ email, email_verified: true, nonce })
      .setProtectedHeader({ alg: algorithm })
      .setIssuer(issuer)
      .setAudience(client_id)
      .setSubject(hashOf(email))
      .setIssuedAt(new Date(clock.now()))
      .setExpirationTime(new Date(clock.now() + lifetimeMs))
      .sign((await keys()).privateKey);

  return new Hono()
    .get("/keys", async (c) => c.json({ keys: [await exportJWK((await keys()).publicKey)] }))
    .on("GET", authorizationPaths, (c) => {
      readRequest(c);
      return c.html(signInPage(title));
    })
    .on("POST", authorizationPaths, async (c) => {
      const request = readRequest(c);
      const { email, cancel } = await c.req.parseBody();
      if (cancel || typeof email !== "string")
        return answer(c, request, { error: "access_denied" });
      const code = randomUUID();
      const grant = { ...request, email, expiresAt: clock.now() + lifetimeMs };
      grants.set(code, grant);
      if (request.response_type === "code") return answer(c, request, { code });
      return answer(c, request, { code, id_token: await idTokenOf(grant) });
    })
    .post("/token", async (c) => {
      const { code, client_id, redirect_uri, code_verifier } = await c.req.parseBody();
      const grant = grants.get(String(code));
      grants.delete(String(code));
      const isValid =
        grant &&
        grant.expiresAt > clock.now() &&
        grant.client_id === client_id &&
        grant.redirect_uri === redirect_uri &&
        grant.code_challenge === hashOf(String(code_verifier));
      if (!isValid) return c.json({ error: "invalid_grant" }, 400);
      return c.json({ id_token: await idTokenOf(grant) });
    });
}

function signInPage(title: string) {
  return plainPage(
    `Sign in with ${title}`,
    html`<p>This page stands in for ${title} on your machine. Any address will do.</p>
      <form method="post">
        <label>Email address <input name="email" type="email" required autofocus /></label>
        <button>Sign in</button>
        <button name="cancel" value="1" formnovalidate>Cancel</button>
      </form>`,
  );
}

/** Leads the browser back to whoever asked, in the way that they asked for. */
function answer(c: Context, request: AuthorizationRequest, result: Record<string, string>) {
  const values = Object.entries({ ...result, state: request.state });
  const url = new URL(request.redirect_uri);
  if (request.response_mode !== "form_post") {
    for (const [name, value] of values) url.searchParams.set(name, value);
    return c.redirect(url, 303);
  }
  const fields = values.map(
    ([name, value]) => html`<input type="hidden" name="${name}" value="${value}" />`,
  );
  return c.html(
    plainPage(
      "One moment",
      html`<form method="post" action="${url.href}">${fields}</form>
        <script>document.forms[0].submit();</script>`,
    ),
  );
}
