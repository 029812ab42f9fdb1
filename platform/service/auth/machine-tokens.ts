import { jwtVerify, SignJWT } from "jose";
import type { Database } from "../database.ts";

/** Tells them from API tokens, which have the same key. */
const audience = "machine";

/** The credentials with which computers speak for themselves, without a user. They hold until they are revoked. */
export class MachineTokens {
  private readonly key: Uint8Array;

  constructor(private readonly database: Database) {
    this.key = database.all("SELECT key FROM token_key")[0]?.key as Uint8Array;
  }

  sign(computerId: string): Promise<string> {
    return new SignJWT({ series: this.seriesOf(computerId) })
      .setProtectedHeader({ alg: "HS256" })
      .setSubject(computerId)
      .setAudience(audience)
      .sign(this.key);
  }

  /** The computer that a token stands for; null for a false or revoked one. */
  async verify(token: string): Promise<string | null> {
    const known = await this.read(token);
    return known?.isRevoked === false ? known.computerId : null;
  }

  /** What was signed here. Null for a false token, such as one of another service. */
  async read(token: string): Promise<{ computerId: string; isRevoked: boolean } | null> {
    try {
      const options = { algorithms: ["HS256"], audience, requiredClaims: ["sub"] };
      const { payload } = await jwtVerify(token, this.key, options);
      const computerId = payload.sub as string;
      return { computerId, isRevoked: payload.series !== this.seriesOf(computerId) };
    } catch {
      return null;
    }
  }

  /** None that a computer has been given so far holds any longer. */
  revoke(computerId: string): void {
    this.database.run(
      `INSERT INTO machine_token_series VALUES (?, 1)
       ON CONFLICT DO UPDATE SET series = series + 1`,
      [computerId],
    );
  }

  private seriesOf(computerId: string): number {
    const sql = "SELECT series FROM machine_token_series WHERE computer_id = ?";
    return Number(this.database.all(sql, [computerId])[0]?.series ?? 0);
  }
}
