import { randomBytes } from "node:crypto";
import type { ServiceParts } from "./parts.ts";
import { refuseComputers } from "./spaces/require-member.ts";

const pageLastsMs = 3_600_000;

/** Who has asked for a page, and the space to which it adds something. */
export interface PageUser {
  userId: string;
  spaceId: string;
}

/**
 * The pages of other companies on which users give a space access to something. They have no token of the user: whoever
 * knows the address of one is that user, so it holds for an hour, and only while they belong to the space.
 */
export class ProviderPages<Page extends PageUser> {
  private readonly pages = new Map<string, { page: Page; expiresAt: number }>();

  constructor(private readonly parts: Pick<ServiceParts, "clock" | "spaces" | "users">) {}

  /** Answers the last part of its address. */
  open(page: Page, key: string = randomBytes(16).toString("hex")) {
    refuseComputers(this.parts, page.userId);
    const now = this.parts.clock.now();
    for (const [key, { expiresAt }] of this.pages) if (expiresAt <= now) this.pages.delete(key);
    const expiresAt = now + pageLastsMs;
    this.pages.set(key, { page, expiresAt });
    return { key, expiresAt };
  }

  /** Null once it does not hold any more. */
  find(key: string): Page | null {
    const { clock, spaces } = this.parts;
    const { page, expiresAt } = this.pages.get(key) ?? {};
    if (!page || Number(expiresAt) <= clock.now()) return null;
    return spaces.hasMember(page.spaceId, page.userId) ? page : null;
  }

  /** Of the pages that hold and are meant. */
  keysOf(isMeant: (page: Page) => boolean): string[] {
    return [...this.pages.keys()].filter((key) => {
      const page = this.find(key);
      return page && isMeant(page);
    });
  }

  close(key: string): void {
    this.pages.delete(key);
  }
}
