/*
 * Turns the synced rows of secret collections and environments into sorted lists, and sends the
 * user's changes to them through the vault's API. The lists are computed from two sets of expected
 * rows, so a change handed to those rows shows up in the lists and in all that derives from them.
 * Creating hands over its row after the API has answered, while renaming and deleting wrap the
 * request in the expected change. Input errors and failed requests both come back as an Outcome
 * instead of being thrown.
 */
import { t } from "@lingui/core/macro";
import { computed } from "mobx";
import { grouped } from "../../../grouped.ts";
import { textOf } from "../../../json.ts";
import { compareTexts } from "../../../locale/lists.ts";
import type { SqlRow } from "../../../sync/engine.ts";
import { selectSecretCollections, selectSecretEnvironments } from "../../../sync/queries/vault.ts";
import type { GroupNames } from "../../../types/secret.ts";
import { catalogOf } from "../../apps/catalog/app-catalog.ts";
import { ExpectedRows, withoutRows } from "../../ground/sync/expected-rows.ts";
import { type Outcome, outcomeOf } from "./outcome.ts";
import type { VaultStore } from "./vault-store.ts";

export interface SecretCollection {
  id: string;
  name: string;
  slug: string;
  /** The catalogue's id of the app that it belongs to. */
  appId: string | null;
  /**
   * Never set, but declared so that code can read collectionId from either kind of group and tell
   * an environment by its presence.
   */
  collectionId?: undefined;
}

export interface SecretEnvironment {
  id: string;
  name: string;
  slug: string;
  collectionId: string;
}

export interface AppCollectionGroup {
  appId: string;
  appName: string;
  iconUrl: string;
  collections: readonly SecretCollection[];
}

/** The collections of the open space and the environments in them, each sorted by name. */
export class SecretCollectionsStore {
  private readonly collectionRows: ExpectedRows;
  private readonly environmentRows: ExpectedRows;

  constructor(private readonly vault: VaultStore) {
    this.collectionRows = new ExpectedRows(vault.runtime, selectSecretCollections);
    this.environmentRows = new ExpectedRows(vault.runtime, selectSecretEnvironments);
  }

  close() {
    this.collectionRows.close();
    this.environmentRows.close();
  }

  @computed get all(): readonly SecretCollection[] {
    // The map makes a new array, so the sort leaves the order of the underlying rows alone.
    return this.collectionRows.rows
      .map((row) => ({ ...namesIn(row), appId: textOf(row.app_id) || null }))
      .sort(byName);
  }

  @computed get allEnvironments(): readonly SecretEnvironment[] {
    return this.environmentRows.rows
      .map((row) => ({ ...namesIn(row), collectionId: String(row.collection_id) }))
      .sort(byName);
  }

  @computed get ofUser(): readonly SecretCollection[] {
    return this.all.filter(({ appId }) => !appId);
  }

  /** The collections that belong to apps, by the name of the app. */
  @computed get appGroups(): readonly AppCollectionGroup[] {
    const { runtime } = this.vault;
    const catalog = catalogOf(runtime);
    const ofApps = this.all.filter(({ appId }) => appId);
    // Collections with the app ids a, b and a give two groups, the first with two collections.
    return [...grouped(ofApps, ({ appId }) => String(appId))]
      .map(([appId, collections]) => {
        // An app may be missing from the catalogue or from the installs, so the name falls back
        // from the install to the catalogue's slug and then to a general word. An empty name is
        // passed over too.
        const entry = catalog.viewByCatalogId(appId);
        const installed = catalog.installs.find((row) => row.app_id === appId);
        return {
          appId,
          appName: installed?.name || entry?.slug || t`App`,
          iconUrl: entry?.iconUrl || `${runtime.api.baseUrl}/app-icons/${appId}`,
          collections,
        };
      })
      .sort((a, b) => compareTexts(a.appName, b.appName));
  }

  /**
   * Null matches no environment, since each one carries its collection's id as a string.
   */
  environmentsOf(collectionId: string | null): readonly SecretEnvironment[] {
    return this.allEnvironments.filter((environment) => environment.collectionId === collectionId);
  }

  /** Makes a collection, or an environment in one, and answers its id. */
  create(names: GroupNames, collectionId?: string): Promise<Outcome<string>> {
    return outcomeOf(async () => {
      const given = readNames(names);
      // Read before the request is awaited, so the row is filed under the space in which the
      // creation began, even if another is open when the answer comes.
      const { currentSpaceId } = this.vault.runtime.space;
      const { id, slug } = await this.vault.api.createGroup(given, collectionId);
      // The keys are those of a synced row, because the lists read this row in the same way. The
      // slug comes from the answer, as the user may have given none.
      const row = { id, name: given.name, slug, collection_id: collectionId ?? null };
      this.rowsOf({ collectionId }).show(new Map([[id, row]]), currentSpaceId);
      return id;
    });
  }

  rename(group: SecretCollection | SecretEnvironment, names: GroupNames): Promise<Outcome> {
    return outcomeOf(async () => {
      const given = readNames(names);
      // Without a given slug the change has no slug key at all, rather than one that is undefined.
      const changes = new Map([[group.id, { ...given }]]);
      const send = () => this.vault.api.renameGroup(group, given);
      await this.rowsOf(group).during(changes, send);
    });
  }

  /** All that belongs to it goes too. */
  delete(group: SecretCollection | SecretEnvironment): Promise<Outcome> {
    // For an environment this is empty, as no environment lies in another, and the middle step
    // below then hides nothing. For a collection, its own row, its environments and its secrets
    // are each covered by one of the nested calls, with the request innermost.
    const environments = this.environmentsOf(group.id);
    const send = () => this.vault.api.deleteGroup(group);
    return outcomeOf(() =>
      this.rowsOf(group).during(withoutRows([group]), () =>
        this.environmentRows.during(withoutRows(environments), () =>
          this.vault.withoutSecretsOf(group, send),
        ),
      ),
    );
  }

  /**
   * Picks by the presence of a collection's id: with one it is about an environment, without one
   * about a collection.
   */
  private rowsOf({ collectionId }: { collectionId?: string }): ExpectedRows {
    return collectionId ? this.environmentRows : this.collectionRows;
  }
}

function namesIn(row: SqlRow) {
  return { id: String(row.id), name: String(row.name ?? ""), slug: String(row.slug ?? "") };
}

/**
 * Trims both names and leaves out a blank slug: " Work " with the slug " " gives only the name
 * "Work". It throws on a blank name, so it must be called inside outcomeOf, which turns that into
 * an error for the user.
 */
function readNames({ name, slug }: GroupNames): { name: string; slug?: string } {
  if (!name.trim()) throw new Error(t`This needs a name.`);
  return { name: name.trim(), ...(slug?.trim() && { slug: slug.trim() }) };
}

function byName(a: { name: string }, b: { name: string }): number {
  return compareTexts(a.name, b.name);
}
