import { randomBytes } from "node:crypto";
import type { ServiceParts } from "../../parts.ts";
import { type PageUser, ProviderPages } from "../../provider-pages.ts";
import { findAccount, saveCredential } from "./git-credentials.ts";

type Parts = Pick<ServiceParts, "clock" | "database" | "rows" | "spaces" | "users" | "vault">;

interface InstallationPage extends PageUser {
  /** What was installed since the user last got the address. */
  credentialIds: Set<string>;
}

/**
 * Lets a user open the repositories of an account of the code host to a space. That happens on a page of the
 * host, which knows the user by its address alone.
 */
export class Installations {
  private readonly pages: ProviderPages<InstallationPage>;

  constructor(private readonly parts: Parts) {
    this.pages = new ProviderPages(parts);
  }

  /** The last part of the page's address. */
  begin(userId: string, spaceId: string): string {
    // An installation that is open already goes on.
    const known = this.keyOf(userId, spaceId);
    return this.pages.open({ userId, spaceId, credentialIds: new Set() }, known).key;
  }

  isOpen(key: string): boolean {
    return this.pages.find(key) !== null;
  }

  /** An account that the space has already gets a new token. False when the page is out of date. */
  install(key: string, account: string): boolean {
    const page = this.pages.find(key);
    if (!page) return false;
    const id = saveCredential(this.parts, page.spaceId, {
      id: findAccount(this.parts, page.spaceId, account)?.id,
      service: "github-app",
      name: `GitHub: ${account}`,
      payload: { username: "x-access-token", token: randomBytes(16).toString("hex") },
      metadata: { accountLogin: account },
    });
    page.credentialIds.add(id);
    return true;
  }

  found(userId: string, spaceId: string): string[] {
    const page = this.pages.find(this.keyOf(userId, spaceId) ?? "");
    return [...(page?.credentialIds ?? [])];
  }

  private keyOf(userId: string, spaceId: string): string | undefined {
    return this.pages.keysOf((page) => page.userId === userId && page.spaceId === spaceId)[0];
  }
}
