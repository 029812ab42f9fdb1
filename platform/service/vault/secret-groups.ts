import { randomUUID } from "node:crypto";
import type { SqlRow } from "#shared/sync/engine.ts";
import type { Row } from "#shared/sync/schema.ts";
import type { GroupNames, GroupPlace, SecretScope } from "#shared/types/secret.ts";
import { slugifyAppName } from "#shared/url/app-slug.ts";
import { refuseOthers } from "../git/connecting/git-credentials.ts";
import { refuseLongName } from "../long-names.ts";
import { Refusal } from "../refusal.ts";
import { removeSecrets, type SecretParts } from "./remove-secrets.ts";

const maxSlugLength = 50;

/** The collections of one space and their environments. Those of another space are refused like unknown ones. */
export class SecretGroups {
  constructor(
    private readonly parts: SecretParts,
    private readonly spaceId: string,
    private readonly userId?: string,
  ) {}

  /** With a collection it is an environment there. */
  create(
    names: GroupNames,
    { collectionId, appId }: { collectionId?: string; appId?: string } = {},
  ) {
    const { clock, rows } = this.parts;
    refuseLongName(names.name);
    if (collectionId !== undefined) this.find({ id: collectionId });
    const place = { id: randomUUID(), collectionId };
    const slug = this.freeSlug(names.slug || names.name, place);
    const now = clock.now();
    rows.write(tableOf(place), place.id, {
      space_id: this.spaceId,
      collection_id: collectionId ?? null,
      app_id: appId ?? null,
      name: names.name,
      slug,
      created_at: now,
      updated_at: now,
    });
    return { id: place.id, slug };
  }

  /** The slug stays when no other is given. */
  rename(place: GroupPlace, { name, slug }: GroupNames): void {
    refuseLongName(name, this.find(place).name);
    this.parts.rows.write(tableOf(place), place.id, {
      name,
      ...(slug && { slug: this.freeSlug(slug, place) }),
      updated_at: this.parts.clock.now(),
    });
  }

  /** With all that belongs to it. */
  delete(place: GroupPlace): void {
    const { database, rows } = this.parts;
    this.find(place);
    const environments = place.collectionId === undefined ? this.membersOf(place.id) : [];
    const column = place.collectionId === undefined ? "collection_id" : "environment_id";
    const sql = `SELECT * FROM secrets WHERE space_id = ? AND ${column} = ?`;
    const secrets = database.all(sql, [this.spaceId, place.id]) as Row<"secrets">[];
    for (const secret of secrets) refuseOthers(this.parts, secret, this.userId);
    database.transaction(() => {
      removeSecrets(this.parts, secrets);
      for (const { id } of environments) rows.write("secret_environments", String(id), null);
      rows.write(tableOf(place), place.id, null);
    });
  }

  /** The columns of a secret that lies there. */
  scopeColumns({ collectionId, environmentId }: SecretScope): SqlRow {
    if (collectionId !== null) this.find({ id: collectionId });
    if (environmentId !== null) this.find({ id: environmentId, collectionId: collectionId ?? "" });
    return { collection_id: collectionId, environment_id: environmentId };
  }

  private find(place: GroupPlace): SqlRow {
    const row: SqlRow | null = this.parts.rows.read(tableOf(place), place.id);
    if (row?.space_id === this.spaceId && row.collection_id === place.collectionId) return row;
    const kind = place.collectionId === undefined ? "collection" : "environment";
    throw new Refusal(404, `There is no such ${kind}.`);
  }

  /** As wished, or with a number when another one beside it has that. */
  private freeSlug(wish: string, { id, collectionId }: GroupPlace): string {
    const wished = slugifyAppName(wish) || "group";
    const others = this.membersOf(collectionId).filter((row) => row.id !== id);
    const taken = new Set(others.map(({ slug }) => slug));
    let slug = wished;
    for (let number = 2; taken.has(slug); number++) {
      const end = `-${number}`;
      slug = wished.slice(0, maxSlugLength - end.length) + end;
    }
    return slug;
  }

  /** The environments of a collection, or all collections. */
  private membersOf(collectionId?: string): SqlRow[] {
    const [sql, values] =
      collectionId === undefined
        ? ["SELECT * FROM secret_collections WHERE space_id = ?", [this.spaceId]]
        : ["SELECT * FROM secret_environments WHERE collection_id = ?", [collectionId]];
    return this.parts.database.all(sql, values) as SqlRow[];
  }
}

function tableOf({ collectionId }: Pick<GroupPlace, "collectionId">) {
  return collectionId === undefined ? "secret_collections" : "secret_environments";
}
