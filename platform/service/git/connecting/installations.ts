import { randomBytes } from "node:crypto";
import type { ServiceParts } from "../../parts.ts";
import { saveCredential } from "./git-credentials.ts";

type Parts = Pick<ServiceParts, "clock" | "database" | "rows" | "vault">;

interface InstallationPage {
  userId: string;
  spaceId: string;
  /** What was installed since the user last got the address. */
  credentialIds: Set<string>;
}

/**
 * Lets a user open the repositories of an account of the code host to a space. That happens on a page of the
 * host, which knows the user by its address alone.
 */
export class Installations {
  private readonly pages = new Map<string, InstallationPage>();

  constructor(private readonly parts: Parts) {}

  /** The last part of the page's address. */
  begin(userId: string, spaceId: string): string {
    const [known] = this.entryOf(userId, spaceId);
    const key = known ?? randomBytes(16).toString("hex");
    this.pages.set(key, { userId, spaceId, credentialIds: new Set() });
    return key;
  }

  isOpen(key: string): boolean {
    return this.pages.has(key);
  }

  /** An account that the space has already gets a new token. False when the page is out of date. */
  install(key: string, account: string): boolean {
    const page = this.pages.get(key);
    if (!page) return false;
    const id = saveCredential(this.parts, page.spaceId, {
      id: this.idOf(page.spaceId, account),
      service: "github-app",
      name: `GitHub: ${account}`,
      payload: { username: "x-access-token", token: randomBytes(16).toString("hex") },
      metadata: { accountLogin: account },
    });
    page.credentialIds.add(id);
    return true;
  }

  found(userId: string, spaceId: string): string[] {
    const [, page] = this.entryOf(userId, spaceId);
    return [...(page?.credentialIds ?? [])];
  }

  private entryOf(userId: string, spaceId: string): [string, InstallationPage] | [] {
    const isTheirs = (page: InstallationPage) => page.userId === userId && page.spaceId === spaceId;
    return [...this.pages].find(([, page]) => isTheirs(page)) ?? [];
  }

  private idOf(spaceId: string, account: string): string | undefined {
    const sql = `SELECT id FROM secrets
      WHERE space_id = ? AND service = 'github-app' AND metadata ->> 'accountLogin' = ?`;
    return this.parts.database.all(sql, [spaceId, account])[0]?.id as string | undefined;
  }
}
