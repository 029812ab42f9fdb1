import { jwtVerify, SignJWT } from "jose";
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

  /** With an audience it is no API token, and opens only what that names. */
  sign(identity: string, audience?: string, seconds = this.lifetimeSeconds): Promise<string> {
    const now = this.clock.now();
    return new SignJWT(audience ? { aud: audience } : {})
      .setProtectedHeader({ alg: "HS256" })
      .setSubject(identity)
      .setIssuedAt(new Date(now))
      .setExpirationTime(new Date(now + seconds * 1000))
      .sign(this.key);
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
}
