import type { AuthBridge, DesktopSignInResult } from "../../../types/sign-in.ts";

/** The family `auth`: every visit to a provider ends as the test says. */
export class MemoryAuth implements AuthBridge {
  /** What the page asked for, oldest first. */
  readonly requests: Record<string, string>[] = [];

  constructor(
    public answer: DesktopSignInResult | Promise<DesktopSignInResult> = {
      ok: false,
      cancelled: true,
    },
  ) {}

  /** How often the page has dropped a visit. */
  cancelled = 0;

  cancel() {
    this.cancelled++;
  }

  async getGoogleIdToken(request: Record<string, string>) {
    this.requests.push(request);
    return this.answer;
  }

  async getAppleIdToken(request: Record<string, string>) {
    this.requests.push(request);
    return this.answer;
  }
}
