/*
 * Spreads the accounts over several storage entries: one list, one token per account, the spaces
 * of computers, and the user a window belongs to. The last is held twice, for this tab alone and
 * as the start for new tabs. Changes to the list read all of it, alter it and write it back.
 * Tokens stay out of the list, so whether an account is logged in is worked out at each reading.
 */
import { t } from "@lingui/core/macro";
import type {
  AccountSummary,
  ComputerSpacesCache,
  NewAccount,
  SpaceSummary,
} from "../../../types/accounts.ts";
import { readJson } from "../../ground/storage/read-json.ts";
import type { RuntimeStorage } from "../../ground/storage/runtime-storage.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import type { AccountsRegistry } from "./accounts-store.ts";

/** Keeps accounts in a page's storage. Each call reads anew, since other tabs write there too. */
export class StoredRegistry implements AccountsRegistry {
  /** @param tabStorage is this tab's alone, and outlasts its reloads. */
  constructor(
    private readonly storage: RuntimeStorage,
    private readonly tabStorage: RuntimeStorage,
    private readonly env: string,
  ) {}

  async list(): Promise<AccountSummary[]> {
    return this.read().map((account) => ({
      ...account,
      isLoggedIn: Boolean(this.storage.get(this.tokenKey(account.id))),
    }));
  }

  async add(account: NewAccount, token: string) {
    const accounts = this.read();
    const known = accounts.find(({ id }) => id === account.id);
    // Merging keeps what the new record does not mention. A sign-in that brings id, email and time
    // leaves the stored `spaces` in place.
    if (known) Object.assign(known, account);
    else accounts.push(account);
    this.storage.set(this.tokenKey(account.id), token);
    this.write(accounts);
    // A storage may drop a write without an error, so both entries are read back. If either is
    // missing, the other is removed too, and no token is left behind without its account.
    const isKept =
      this.storage.get(this.tokenKey(account.id)) === token &&
      this.read().some(({ id }) => id === account.id);
    if (isKept) return;
    await this.remove(account.id);
    throw new Error(
      t`Your browser keeps nothing for this page: its storage is full, or switched off. Make room or allow it, and sign in again.`,
    );
  }

  async remove(userId: string) {
    // The list, the token and the start for new tabs all name the account, so all three have to
    // go.
    this.write(this.read().filter(({ id }) => id !== userId));
    this.storage.remove(this.tokenKey(userId));
    this.keepFromNewTabs(userId);
  }

  /** Whoever calls it deletes the account's local database. */
  removeAndWipe(userId: string) {
    return this.remove(userId);
  }

  async getToken(userId: string) {
    return this.storage.get(this.tokenKey(userId));
  }

  /**
   * The account itself stays in the list, so that it can be offered for a new sign-in. Its spaces
   * go: an undefined property is left out of the JSON.
   */
  async clearToken(userId: string) {
    this.storage.remove(this.tokenKey(userId));
    this.changeSpaces(userId, undefined);
  }

  async updateSpaces(userId: string, spaces: SpaceSummary[]) {
    this.changeSpaces(userId, spaces);
  }

  async loadComputerSpacesCache(): Promise<ComputerSpacesCache> {
    return (readJson(this.storage, this.key("computer_spaces")) ?? {}) as ComputerSpacesCache;
  }

  async updateComputerSpacesCache(cache: ComputerSpacesCache) {
    this.storage.set(this.key("computer_spaces"), JSON.stringify(cache));
  }

  async attachUserToWindow(userId: string | null) {
    // Written even when there is no user, since the shared entry is consulted only if this tab has
    // none of its own. Without it, a reload would bring back the user attached last.
    this.tabStorage.set(this.attachedKey, userId ?? "");
    if (userId) this.storage.set(this.attachedKey, userId);
  }

  detachUserFromWindow(userId: string) {
    this.tabStorage.set(this.attachedKey, "");
    this.keepFromNewTabs(userId);
  }

  /** A new tab takes the user that was attached last, in whichever tab. */
  async getUserForWindow() {
    const userId = this.tabStorage.get(this.attachedKey) ?? this.storage.get(this.attachedKey);
    // A tab may still name an account that was removed elsewhere. It is then in the list no more,
    // and the window belongs to nobody.
    return this.read().some(({ id }) => id === userId) ? userId : null;
  }

  async countLiveWindowsForUser() {
    return 1;
  }

  /** The browser tells what other tabs have written; an event without a key means that all is gone. */
  onChanged(listener: () => void): Disposer {
    const onStorage = ({ key }: StorageEvent) => {
      // Tokens count as well as the list, because they decide `isLoggedIn`. Browsers send this
      // event only to the other tabs, so the tab that writes has to refresh by itself.
      if (!key || key === this.key("accounts") || key.startsWith(this.tokenKey(""))) listener();
    };
    globalThis.window?.addEventListener("storage", onStorage);
    return () => globalThis.window?.removeEventListener("storage", onStorage);
  }

  private changeSpaces(userId: string, spaces: SpaceSummary[] | undefined) {
    const accounts = this.read();
    const known = accounts.find(({ id }) => id === userId);
    // Spaces that arrive after their account was removed must not bring it back.
    if (!known) return;
    known.spaces = spaces;
    this.write(accounts);
  }

  private keepFromNewTabs(userId: string) {
    // Another user may have been attached since, and that choice has to stay.
    if (this.storage.get(this.attachedKey) === userId) this.storage.remove(this.attachedKey);
  }

  private read(): NewAccount[] {
    const stored = readJson(this.storage, this.key("accounts"));
    // Anything but an array counts as an empty list, and entries without an id are skipped; the
    // next write then leaves them out for good.
    return Array.isArray(stored) ? stored.filter((account) => account?.id) : [];
  }

  private write(accounts: NewAccount[]) {
    this.storage.set(this.key("accounts"), JSON.stringify(accounts));
  }

  private get attachedKey(): string {
    return this.key("attached_user");
  }

  private tokenKey(userId: string): string {
    return this.key(`token_${userId}`);
  }

  private key(name: string): string {
    // The environment is part of each key, so two of them can share one storage without mixing
    // their accounts.
    return `tovane_${this.env}_web_${name}`;
  }
}
