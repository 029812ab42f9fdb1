import { createRemoteJWKSet, jwtVerify } from "jose";
import type { Clock } from "../contract.ts";
import { emailAddress } from "./users.ts";

export const providerNames = ["google", "apple"] as const;

export type ProviderName = (typeof providerNames)[number];

/** Somebody who vouches for people by OpenID Connect. */
export interface IdentityProvider {
  issuer: string;
  /** By this the provider knows the service. */
  clientId: string;
  /** By this it knows the desktop program, where that is a client of its own. */
  desktopClientId?: string;
  authorizationUrl: string;
  tokenUrl: string;
  keySetUrl: string;
}

export type IdentityProviders = Record<ProviderName, IdentityProvider>;

/** Answers the address that an id token vouches for; null for a token that proves nothing. */
export type IdTokenCheck = (token: string, nonce: string | undefined) => Promise<string | null>;

export function idTokenCheck(provider: IdentityProvider, clock: Clock): IdTokenCheck {
  const { clientId, desktopClientId = clientId } = provider;
  const keys = createRemoteJWKSet(new URL(provider.keySetUrl));
  return async (token, nonce) => {
    const verified = await jwtVerify(token, keys, {
      issuer: provider.issuer,
      audience: [clientId, desktopClientId],
      requiredClaims: ["exp"],
      currentDate: new Date(clock.now()),
    }).catch(() => null);
    if (!verified || verified.payload.nonce !== nonce) return null;
    const { email, email_verified } = verified.payload;
    // Some providers say it as a text.
    if (String(email_verified) !== "true") return null;
    return emailAddress.safeParse(email).data ?? null;
  };
}

/** The desktop program has its codes sent to this path, at a port of its own. */
const desktopRedirect = /\/google-sign-in$/;

/** Trades the code that a provider gave to a browser for its id token; null when it refuses. */
export async function exchangeCode(
  { tokenUrl, clientId, desktopClientId = clientId }: IdentityProvider,
  grant: { code: string; codeVerifier: string; redirectUri: string },
): Promise<string | null> {
  const answer = await fetch(tokenUrl, {
    method: "POST",
    body: new URLSearchParams({
      grant_type: "authorization_code",
      client_id: desktopRedirect.test(grant.redirectUri) ? desktopClientId : clientId,
      code: grant.code,
      code_verifier: grant.codeVerifier,
      redirect_uri: grant.redirectUri,
    }),
  });
  const body = (await answer.json().catch(() => null)) as { id_token?: unknown } | null;
  return answer.ok && typeof body?.id_token === "string" ? body.id_token : null;
}
