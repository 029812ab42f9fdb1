import { randomInt } from "node:crypto";
import type { Clock } from "../contract.ts";
import type { Database } from "../database.ts";
import { Refusal } from "../refusal.ts";
import { hashOf } from "./users.ts";

const lifetimeMs = 10 * 60_000;
const maxWrongTries = 5;

/**
 * Of an address, whatever its codes: else a new one would allow five more. Addresses without an account can be made up, so
 * these all count as one.
 */
const maxHourlyTries = 20;
const hourMs = 60 * 60_000;

const inboxSize = 50;

export interface SentCode {
  email: string;
  code: string;
  sentAt: number;
}

/** The codes by which people show that an address is theirs. No mail is sent: they are printed. */
export class SignInCodes {
  /** The last codes since the start, newest first. */
  inbox: SentCode[] = [];

  constructor(
    private readonly database: Database,
    private readonly clock: Clock,
    private readonly print: (line: string) => void,
  ) {}

  /** An earlier code of the address ends hereby. */
  send(email: string): void {
    const code = String(randomInt(1_000_000)).padStart(6, "0");
    const sentAt = this.clock.now();
    const row = [email, hashOf(code), sentAt + lifetimeMs];
    this.database.run("INSERT OR REPLACE INTO sign_in_codes VALUES (?, ?, ?, 0)", row);
    this.inbox = [{ email, code, sentAt }, ...this.inbox].slice(0, inboxSize);
    this.print(`sign-in code for ${email}: ${code}`);
  }

  /** Whether the code is right; it is used up then. The service's owner can read it anyway, so need not be held back. */
  redeem(email: string, code: string, isByOwner: boolean): boolean {
    const now = this.clock.now();
    this.database.run("DELETE FROM wrong_codes WHERE tried_at <= ?", [now - hourMs]);
    const tried = this.database.all(
      `SELECT 1 FROM wrong_codes AS wrong WHERE email = ?
       OR NOT EXISTS (SELECT 1 FROM users WHERE email IN (?, wrong.email))`,
      [email, email],
    );
    if (!isByOwner && tried.length >= maxHourlyTries) {
      throw new Refusal(429, "Too many wrong codes. Try again in an hour.");
    }
    const { changes } = this.database.run(
      `DELETE FROM sign_in_codes
       WHERE email = ? AND code_hash = ? AND expires_at > ? AND wrong_tries < ?`,
      [email, hashOf(code), now, maxWrongTries],
    );
    if (changes > 0) return true;
    this.database.run("INSERT INTO wrong_codes VALUES (?, ?)", [email, now]);
    this.database.run("UPDATE sign_in_codes SET wrong_tries = wrong_tries + 1 WHERE email = ?", [
      email,
    ]);
    return false;
  }
}
