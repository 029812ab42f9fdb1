/*
 * Fetches the addresses of a database on request, either by revealing the secrets that its row
 * names or by having the service make new ones. Both ways go through `load`, which records the
 * start and then the entries or the error by database. The promises carry no result; callers read
 * the state with `of`. A change of user empties everything, and an answer that was asked for under
 * another user is dropped.
 */
import { t } from "@lingui/core/macro";
import { action, observableRef, reaction } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import { vaultOf } from "../../control/vault/vault-store.ts";
import { failureText } from "../../ground/api/failure-text.ts";
import { readJsonResponse } from "../../ground/api/responses.ts";
import { providerConfig } from "./database-entry.ts";
import { databasePath, databasesOf } from "./databases-store.ts";

export interface DatabaseCredentialEntry {
  label: string;
  value: string;
  /** The secret of the vault that holds it. */
  secretId?: string;
}

/** What is known of one database. */
export interface DatabaseCredentials {
  entries: readonly DatabaseCredentialEntry[];
  isLoading: boolean;
  error: string | null;
}

/**
 * What the service answers to a regeneration. `getCredentials` puts revealed secrets into the same
 * shape, so that `entriesOf` serves both.
 */
interface NewCredentials {
  dbUri: string;
  directDbUri?: string;
  sync?: { url?: string };
}

/**
 * Shared by all databases of which nothing is known, so it must not be changed in place.
 */
const noCredentials: DatabaseCredentials = { entries: [], isLoading: false, error: null };

/** The addresses of databases that the user has asked for. They lie in memory alone, and only for this user. */
export class DatabaseCredentialsStore {
  /**
   * Only the reference is observed: a change has to put a new map here, as one made inside the map
   * would go unnoticed.
   */
  @observableRef private accessor byDatabase: ReadonlyMap<string, DatabaseCredentials> = new Map();
  private readonly stopFollowing: () => void;

  constructor(private readonly runtime: AppRuntime) {
    // Runs when the id changes, not at the start; another user object with the same id keeps the
    // addresses.
    this.stopFollowing = reaction(
      () => this.userId,
      () => this.forget(),
    );
  }

  close() {
    this.stopFollowing();
    this.forget();
  }

  of(databaseId: string): DatabaseCredentials {
    return this.byDatabase.get(databaseId) ?? noCredentials;
  }

  getCredentials(databaseId: string): Promise<void> {
    return this.load(databaseId, t`Failed to get credentials`, async () => {
      const row = databasesOf(this.runtime).getDatabase(databaseId);
      if (!row) throw new Error(t`Database not found`);
      const { secretIds, sync } = providerConfig(row);
      // Without the main secret nothing is revealed. What is thrown here becomes the `error` that
      // `of` shows.
      if (!secretIds?.dbUri) {
        throw new Error(t`No credentials found. Use "regenerate credentials" to create them.`);
      }
      const { dbUri, directDbUri } = secretIds;
      return entriesOf({
        dbUri: await this.reveal(dbUri),
        directDbUri: directDbUri && (await this.reveal(directDbUri)),
        sync,
      }).map((entry, index) => ({ ...entry, secretId: [dbUri, directDbUri][index] }));
    });
  }

  /** The old ones stop working at once. */
  generateCredentials(databaseId: string): Promise<void> {
    // These entries carry no `secretId`, as the answer names no secrets.
    return this.load(databaseId, t`Failed to regenerate credentials`, async (spaceId) => {
      const path = databasePath(spaceId, databaseId, "credentials", "regenerate");
      return entriesOf(await readJsonResponse<NewCredentials>(this.runtime.api.rpc.post(path)));
    });
  }

  private get userId() {
    return this.runtime.session.user?.id;
  }

  /**
   * Catches what `ask` throws, so a failure shows in `error` and not as a rejection. Entries from
   * before stay while it loads and after a failure, because `note` merges. Without an open space
   * it does nothing.
   */
  private async load(
    databaseId: string,
    fallback: string,
    ask: (spaceId: string) => Promise<DatabaseCredentialEntry[]>,
  ) {
    const { userId } = this;
    const spaceId = this.runtime.space.currentSpaceId;
    if (!spaceId) return;
    this.note(databaseId, { isLoading: true, error: null });
    let outcome: Partial<DatabaseCredentials>;
    try {
      outcome = { entries: await ask(spaceId) };
    } catch (error) {
      outcome = { error: failureText(error) || fallback };
    }
    // After a change of user not even `isLoading` needs a reset, for `forget` has already removed
    // the note.
    if (userId === this.userId) this.note(databaseId, { ...outcome, isLoading: false });
  }

  /** The vault's list, which tells how a secret is kept, may still be on its way. */
  private async reveal(secretId: string): Promise<string> {
    const vault = vaultOf(this.runtime);
    const payload = await vault.api.reveal(secretId);
    const isText = vault.secretsById.get(secretId)?.bodyMode === "string";
    const isValueAlone = Object.keys(payload).join() === "value";
    return isText || isValueAlone ? String(payload.value ?? "") : JSON.stringify(payload);
  }

  @action private note(databaseId: string, changes: Partial<DatabaseCredentials>) {
    const changed = { ...this.of(databaseId), ...changes };
    // Of two pairs with the same key the later one wins, so this replaces the old note of the
    // database.
    this.byDatabase = new Map([...this.byDatabase, [databaseId, changed]]);
  }

  @action private forget() {
    this.byDatabase = new Map();
  }
}

/**
 * `getCredentials` matches secrets to entries by position, so the connection address has to stay
 * first and the direct one second.
 */
function entriesOf({ dbUri, directDbUri, sync }: NewCredentials): DatabaseCredentialEntry[] {
  return [
    { label: t`Connection URI`, value: dbUri },
    ...(directDbUri ? [{ label: t`Direct URI`, value: directDbUri }] : []),
    ...(sync?.url ? [{ label: t`Sync URL`, value: sync.url }] : []),
  ];
}

/** Makes it with the first view that shows databases. */
export function databaseCredentialsOf(runtime: AppRuntime): DatabaseCredentialsStore {
  // One store for each runtime, so that its views share what was loaded.
  runtime.databaseCredentials.store ??= new DatabaseCredentialsStore(runtime);
  return runtime.databaseCredentials.store;
}
