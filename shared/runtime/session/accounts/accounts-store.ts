import { observable, observableRef, runInAction } from "mobx";
import type {
  AccountSummary,
  AccountsBridge,
  ComputerSpacesCache,
  SpaceSummary,
} from "../../../types/accounts.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";

/** Where a platform keeps its accounts and their session tokens, for all windows together. */
export interface AccountsRegistry extends AccountsBridge {
  /** Needed where a log-out starts the page anew. */
  detachUserFromWindow?(userId: string): void;
}

/** The accounts known on this device, and which of them this window belongs to. */
export class AccountsStore implements RuntimeModule {
  @observableRef accessor accounts: AccountSummary[] = [];
  /** Whether the list was loaded at least once. */
  @observable accessor isReady = false;
  @observableRef accessor computerSpacesCache: ComputerSpacesCache = {};
  private readonly disposers = new Disposers();

  /** @param findRegistry is asked at each call, since a page may get its bridge late. */
  constructor(private readonly findRegistry: () => AccountsRegistry | undefined) {}

  async init(): Promise<void> {
    this.close();
    const registry = this.findRegistry();
    this.disposers.add(registry?.onChanged?.(() => void this.refresh()) ?? null);
    const [cache] = await Promise.all([registry?.loadComputerSpacesCache(), this.refresh()]);
    runInAction(() => {
      this.computerSpacesCache = cache ?? {};
    });
  }

  close() {
    this.disposers.dispose();
  }

  /** False when the list could not be loaded; the last one stays then. */
  async refresh(): Promise<boolean> {
    let accounts: AccountSummary[];
    try {
      accounts = await this.registry.list();
    } catch {
      return false;
    }
    runInAction(() => {
      this.accounts = accounts.map((account) =>
        account.spaces ? { ...account, spaces: uniqueSpacesById(account.spaces) } : account,
      );
      this.isReady = true;
    });
    return true;
  }

  findById(userId: string): AccountSummary | undefined {
    return this.accounts.find(({ id }) => id === userId);
  }

  /** An address that signs in under a new id takes the place of its old account. */
  async save({ id, email }: { id: string; email: string }, sessionToken: string): Promise<void> {
    const replaced = this.accounts.filter((other) => other.email === email && other.id !== id);
    for (const other of replaced) await this.registry.remove(other.id);
    await this.registry.add({ id, email, addedAt: Date.now() }, sessionToken);
    await this.refresh();
  }

  async remove(userId: string): Promise<void> {
    await this.registry.remove(userId);
    await this.refresh();
  }

  async removeAndWipe(userId: string): Promise<void> {
    await this.registry.removeAndWipe(userId);
    await this.refresh();
  }

  async readToken(userId: string): Promise<string | null> {
    return this.registry.getToken(userId);
  }

  async clearToken(userId: string): Promise<void> {
    await this.registry.clearToken(userId);
    await this.refresh();
  }

  async updateSpaces(userId: string, spaces: SpaceSummary[]): Promise<void> {
    await this.registry.updateSpaces(userId, uniqueSpacesById(spaces));
    await this.refresh();
  }

  getComputerSpaces(computerId: string): SpaceSummary[] {
    return this.computerSpacesCache[computerId] ?? [];
  }

  async updateComputerSpaces(computerId: string, spaces: SpaceSummary[]): Promise<void> {
    runInAction(() => {
      this.computerSpacesCache = { ...this.computerSpacesCache, [computerId]: spaces };
    });
    await this.registry.updateComputerSpacesCache(this.computerSpacesCache);
  }

  async attachUserToWindow(userId: string | null): Promise<void> {
    await this.registry.attachUserToWindow(userId);
  }

  /** The window's next start leaves the choice of an account to the user. */
  detachUserFromWindow(userId: string) {
    this.registry.detachUserFromWindow?.(userId);
  }

  async getUserForWindow(): Promise<string | null> {
    return this.registry.getUserForWindow();
  }

  async countLiveWindowsForUser(userId: string, excludeWindowId?: string): Promise<number> {
    return this.registry.countLiveWindowsForUser(userId, excludeWindowId);
  }

  private get registry(): AccountsRegistry {
    const registry = this.findRegistry();
    if (!registry) throw new Error("Desktop accounts bridge unavailable");
    return registry;
  }
}

/** Keeps the first entry of each id. */
function uniqueSpacesById(spaces: SpaceSummary[]): SpaceSummary[] {
  const byId = new Map<string, SpaceSummary>();
  for (const space of spaces) if (!byId.has(space.id)) byId.set(space.id, space);
  return [...byId.values()];
}
