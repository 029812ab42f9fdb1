import { randomBytes } from "node:crypto";
import type { Clock } from "../contract.ts";
import type { SecretPayload } from "../vault/vault.ts";
import type { AccountPlace } from "./connected-accounts.ts";

interface OutsidePage {
  place: AccountPlace;
  /** What a form before it has asked for. */
  values: SecretPayload;
  expiresAt: number;
}

const pageLastsMs = 10 * 60_000;

/** The pages on which users give access to an account. Whoever has the address of one may, once. */
export class OutsidePages {
  private readonly pages = new Map<string, OutsidePage>();

  constructor(private readonly clock: Clock) {}

  /** The page that was opened last for an account is the one that holds. */
  open(place: AccountPlace, values: SecretPayload): { key: string; expiresAt: number } {
    this.closeFor(place);
    const key = randomBytes(16).toString("hex");
    const expiresAt = this.clock.now() + pageLastsMs;
    this.pages.set(key, { place, values, expiresAt });
    return { key, expiresAt };
  }

  find(key: string): OutsidePage | null {
    const page = this.pages.get(key);
    return page && page.expiresAt > this.clock.now() ? page : null;
  }

  closeFor({ id, spaceId }: Pick<AccountPlace, "id" | "spaceId">): void {
    for (const [key, { place, expiresAt }] of this.pages) {
      const isOfAccount = place.id === id && place.spaceId === spaceId;
      if (isOfAccount || expiresAt <= this.clock.now()) this.pages.delete(key);
    }
  }
}
