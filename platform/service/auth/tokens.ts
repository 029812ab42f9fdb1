import { type JWTPayload, jwtVerify, SignJWT } from "jose";
import type { Clock } from "../contract.ts";
import type { Database } from "../database.ts";

export interface TokenClaims {
  /** The user or computer that the token was made for. */
  identity: string;
  expiresAt: number;
}

/** Makes and checks API tokens. Their key lies in the data folder, so they outlast a restart. */
export class Tokens {
  private readonly key: Uint8Array;

  constructor(
    database: Database,
    private readonly clock: Clock,
    private readonly lifetimeSeconds: number,
  ) {
    this.key = database.all("SELECT key FROM token_key")[0]?.key as Uint8Array;
  }

  /**
   * An API token. It stays the same for a minute, since a page asks for one before each write, and opens its streams
   * anew with each that differs.
   */
  sign(identity: string): Promise<string> {
    const stepMs = Math.max(1, Math.floor(this.lifetimeSeconds / 15)) * 1000;
    const issuedAt = Math.floor(this.clock.now() / stepMs) * stepMs;
    return this.signAt(issuedAt, identity, {}, this.lifetimeSeconds);
  }

  /** No API token: it opens only what the audience names. */
  signFor(identity: string, audience: string, seconds: number): Promise<string> {
    return this.signAt(this.clock.now(), identity, { aud: audience }, seconds);
  }

  /** What a token says; null for one that is false or no longer holds. */
  async verify(token: string, audience?: string): Promise<TokenClaims | null> {
    try {
      const { payload } = await jwtVerify(token, this.key, {
        algorithms: ["HS256"],
        currentDate: new Date(this.clock.now()),
        requiredClaims: ["sub", "exp"],
      });
      if (payload.aud !== audience) return null;
      return { identity: payload.sub as string, expiresAt: (payload.exp as number) * 1000 };
    } catch {
      return null;
    }
  }

  private signAt(now: number, identity: string, claims: JWTPayload, seconds: number) {
    return new SignJWT(claims)
      .setProtectedHeader({ alg: "HS256" })
      .setSubject(identity)
      .setIssuedAt(new Date(now))
      .setExpirationTime(new Date(now + seconds * 1000))
      .sign(this.key);
  }
}
