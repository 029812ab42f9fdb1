import type { Clock } from "../contract.ts";

const lifetimeMs = 10 * 60_000;

/** What providers have answered to sign-ins of the desktop program, until that asks for it. */
export class SignInClaims {
  private readonly answers = new Map<string, { idToken: string; expiresAt: number }>();

  constructor(private readonly clock: Clock) {}

  keep(nonce: string, idToken: string) {
    this.dropExpired();
    this.answers.set(nonce, { idToken, expiresAt: this.clock.now() + lifetimeMs });
  }

  /** Answers it once; null for a sign-in that is unknown, or not finished. */
  take(nonce: string): string | null {
    this.dropExpired();
    const idToken = this.answers.get(nonce)?.idToken ?? null;
    this.answers.delete(nonce);
    return idToken;
  }

  private dropExpired() {
    const now = this.clock.now();
    for (const [nonce, { expiresAt }] of this.answers)
      if (expiresAt <= now) this.answers.delete(nonce);
  }
}
