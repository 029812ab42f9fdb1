/*
 * Keeps accounts, their tokens, a cache of computer spaces and the user of one window in memory.
 * Changes to accounts and to the cache send the same signal, which does not say what has changed,
 * so a listener has to read again. Attaching a user to the window sends nothing.
 */
import type {
  AccountsBridge,
  ComputerSpacesCache,
  NewAccount,
  SpaceSummary,
} from "../../../types/accounts.ts";
import { Listeners } from "../../ground/stores/listeners.ts";

/** The family `accounts`. What a test calls on it is what another window does. */
export class MemoryAccounts implements AccountsBridge {
  /** The users whose data on this device was deleted. */
  readonly wiped: string[] = [];
  /**
   * By user id. An empty token marks an account that is known but logged out.
   */
  private readonly entries = new Map<string, { account: NewAccount; token: string }>();
  private computerSpaces: ComputerSpacesCache = {};
  private windowUser: string | null = null;
  private readonly changed = new Listeners();
  /**
   * Field initialisers run from top to bottom, so `changed` has to be declared above this line.
   */
  readonly onChanged = this.changed.add;

  async list() {
    return [...this.entries.values()].map(({ account, token }) => ({
      ...structuredClone(account),
      isLoggedIn: token !== "",
    }));
  }

  async add(account: NewAccount, token: string) {
    const known = this.entries.get(account.id)?.account;
    // Fields that the new account leaves out keep their known values; the token is replaced in any
    // case.
    this.entries.set(account.id, { account: { ...known, ...account }, token });
    this.changed.send();
  }

  async remove(userId: string) {
    this.entries.delete(userId);
    this.changed.send();
  }

  removeAndWipe(userId: string) {
    // Noted before `remove` sends the signal, so a listener already finds the id here.
    this.wiped.push(userId);
    return this.remove(userId);
  }

  async getToken(userId: string) {
    // The empty token of a logged-out account becomes null, the same answer as for an unknown
    // user.
    return this.entries.get(userId)?.token || null;
  }

  async clearToken(userId: string) {
    const entry = this.entries.get(userId);
    if (entry)
      Object.assign(entry, { token: "", account: { ...entry.account, spaces: undefined } });
    this.changed.send();
  }

  async updateSpaces(userId: string, spaces: SpaceSummary[]) {
    const entry = this.entries.get(userId);
    // Changes the stored account in place. That does not reach the caller's object, since `add`
    // has stored a fresh one.
    if (entry) entry.account.spaces = structuredClone(spaces);
    this.changed.send();
  }

  async loadComputerSpacesCache() {
    return structuredClone(this.computerSpaces);
  }

  async updateComputerSpacesCache(cache: ComputerSpacesCache) {
    this.computerSpaces = structuredClone(cache);
    this.changed.send();
  }

  async attachUserToWindow(userId: string | null) {
    this.windowUser = userId;
  }

  async getUserForWindow() {
    return this.windowUser;
  }

  /** There is one window, and it has no id. */
  async countLiveWindowsForUser(userId: string) {
    return this.windowUser === userId ? 1 : 0;
  }
}
