/*
 * Stands for a list of known accounts that no method here fills: `findById` finds nothing in it,
 * and saving, updating or removing resolves without any effect.
 */
import type { AccountSummary, SpaceSummary } from "../../types/accounts.ts";
import { EmptyModule } from "../runtime-module.ts";

export class AccountsPlaceholder extends EmptyModule {
  readonly accounts: AccountSummary[] = [];

  findById(userId: string): AccountSummary | undefined {
    return this.accounts.find(({ id }) => id === userId);
  }

  async save(_account: { id: string; email: string }, _sessionToken: string): Promise<void> {}

  async updateSpaces(_userId: string, _spaces: SpaceSummary[]): Promise<void> {}

  async removeAndWipe(_userId: string): Promise<void> {}
}
