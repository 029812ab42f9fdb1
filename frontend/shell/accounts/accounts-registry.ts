import { readFileSync } from "node:fs";
import { attempt } from "#shared/attempt.ts";
import { replaceFile } from "#shared/device/flushed-files.ts";
import { parseRecord } from "#shared/json.ts";
import {
  identityId,
  type LocalAuthStore,
  removeIdentity,
  type UserIdentity,
  upsertIdentity,
  userIdentities,
} from "#shared/local-auth/local-auth.ts";
import type {
  AccountSummary,
  ComputerSpacesCache,
  NewAccount,
  SpaceSummary,
} from "#shared/types/accounts.ts";
import { AuthStoreFile } from "./auth-store-file.ts";

/** The accounts of this device, and which of them each window shows. A change is written when it returns. */
export class AccountsRegistry {
  private readonly file: AuthStoreFile;
  /** In the order in which the windows first got a user. */
  private readonly windowUsers = new Map<string, string>();

  constructor(private readonly paths: { authFile: string; computerSpacesFile: string }) {
    this.file = new AuthStoreFile(paths.authFile);
  }

  /** Spaces that were never written stay absent: an empty list would say that the user has none. */
  list(): AccountSummary[] {
    return userIdentities(this.file.store).map(({ userId, email, addedAt, token, spaces }) => ({
      id: userId,
      email,
      addedAt,
      isLoggedIn: Boolean(token),
      ...(spaces && { spaces }),
    }));
  }

  getToken(userId: string): string | null {
    return findUser(this.file.store, userId)?.token || null;
  }

  add({ id: userId, email, ...account }: NewAccount, token: string) {
    const addedAt = account.addedAt || Date.now();
    this.file.change((store) => {
      const spaces = account.spaces ?? findUser(store, userId)?.spaces;
      return upsertIdentity(
        store,
        { type: "user", userId, email, addedAt, token, ...(spaces && { spaces }) },
        { selectForCli: store.selectedCliIdentityId === null },
      );
    });
  }

  clearToken(userId: string) {
    this.changeUser(userId, { token: "", spaces: undefined });
  }

  updateSpaces(userId: string, spaces: SpaceSummary[] | null | undefined) {
    this.changeUser(userId, { spaces: spaces ?? [] });
  }

  remove(userId: string) {
    const id = identityId("user", userId);
    this.file.change((store) => removeIdentity(store, id));
  }

  loadComputerSpacesCache(): ComputerSpacesCache {
    const text = attempt(() => readFileSync(this.paths.computerSpacesFile, "utf8"));
    return (parseRecord(text) ?? {}) as ComputerSpacesCache;
  }

  updateComputerSpacesCache(cache: ComputerSpacesCache) {
    replaceFile(this.paths.computerSpacesFile, JSON.stringify(cache, null, 2));
  }

  // ---- windows

  attachUserToWindow(windowId: string, userId: string | null | undefined) {
    if (userId) this.windowUsers.set(windowId, userId);
  }

  detachUserFromWindow(windowId: string) {
    this.windowUsers.delete(windowId);
  }

  getUserForWindow(windowId: string): string | null {
    return this.windowUsers.get(windowId) ?? null;
  }

  countLiveWindowsForUser(userId: string, excludeWindowId?: string): number {
    const windows = [...this.windowUsers];
    return windows.filter(([id, user]) => user === userId && id !== excludeWindowId).length;
  }

  pickDefaultUserForNewWindow(): string | null {
    const users = userIdentities(this.file.store);
    if (users.length <= 1) return users[0]?.userId ?? null;
    return [...this.windowUsers.values()].at(-1) ?? null;
  }

  private changeUser(userId: string, members: Partial<UserIdentity>) {
    this.file.change((store) => {
      const user = findUser(store, userId);
      return user ? upsertIdentity(store, { ...user, ...members }) : store;
    });
  }
}

export function loggedInUserIds(registry: AccountsRegistry): string[] {
  return registry.list().flatMap(({ id, isLoggedIn }) => (isLoggedIn ? [id] : []));
}

function findUser(store: LocalAuthStore, userId: string): UserIdentity | undefined {
  return userIdentities(store).find((user) => user.userId === userId);
}
