import type { Session } from "#platform/desktop/contract.ts";
import { SERVICE_APP_DOMAIN } from "#shared/build-settings/public-addresses.ts";
import { TOVANE_APP_TOKEN_HEADER } from "#shared/url/app-address.ts";
import { identityKeyOfRequest } from "#shared/url/app-identity-keys.ts";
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

  private readonly stampedSessions = new WeakSet<Session>();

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

  /** With which a request to that address goes out. */
  tokenForUrl(url: string): string | null {
    const key = identityKeyOfRequest(url);
    return key && this.tokenOf(key);
  }

  /** Has the apps that a session's pages open, and call, learn who uses them. */
  stampRequests(session: Session) {
    if (this.stampedSessions.has(session)) return;
    this.stampedSessions.add(session);
    const hosts = `*.${SERVICE_APP_DOMAIN}`;
    session.onBeforeSendHeaders([`https://${hosts}*`, `http://${hosts}*`], ({ url, headers }) => {
      const token = this.tokenForUrl(url);
      const isGiven = Object.entries(headers).some(
        ([name, value]) => name.toLowerCase() === TOVANE_APP_TOKEN_HEADER && value.trim(),
      );
      return token && !isGiven ? { ...headers, [TOVANE_APP_TOKEN_HEADER]: token } : undefined;
    });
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
