import type { Clock } from "../clock.ts";
import type { Shell } from "../shell.ts";

interface IdentityToken {
  installId?: string | null;
  token?: string;
  /** 0 for a token that never expires. */
  expiresAtMs?: number;
}

/** The tokens by which apps learn for whom a request acts. They never leave memory. */
export class AppIdentities {
  private readonly byInstall = new Map<string, { token: string; expiresAtMs: number }>();

  constructor(private readonly clock: Clock) {}

  setIdentityToken({ installId, token, expiresAtMs }: IdentityToken) {
    if (!installId || !token) return;
    const entry = { token, expiresAtMs: typeof expiresAtMs === "number" ? expiresAtMs : 0 };
    this.byInstall.set(installId.toLowerCase(), entry);
  }

  /** Without an id every token goes. */
  clearIdentityToken(installId?: string | null) {
    if (installId) this.byInstall.delete(installId.toLowerCase());
    else this.byInstall.clear();
  }

  tokenOf(installId: string): string | null {
    const key = installId.toLowerCase();
    const expiresAtMs = this.byInstall.get(key)?.expiresAtMs;
    if (expiresAtMs && expiresAtMs <= this.clock.now) this.byInstall.delete(key);
    return this.byInstall.get(key)?.token ?? null;
  }
}

export function registerAppIdentityIpc({ calls, appIdentities }: Shell) {
  calls.handle<IdentityToken>("apps:setIdentityToken", (_, identity) =>
    appIdentities.setIdentityToken(identity ?? {}),
  );
  calls.handle<IdentityToken>("apps:clearIdentityToken", (_, identity) =>
    appIdentities.clearIdentityToken(identity?.installId),
  );
}
