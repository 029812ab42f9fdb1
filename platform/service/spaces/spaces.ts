/*
 * Creates and deletes spaces and lets users join and leave them. Lookups by condition go to the
 * database as SQL, while changes go through `SyncedRows`, where null in place of fields stands for
 * the removal of a row. Deleting a space only marks its row and leaves the memberships as they
 * are, so whoever asks about a membership must also ask whether the space still exists. Two
 * sources tell who belongs: `hasMember` asks the callers, for users and computers alike, while
 * `roleOf` and `adminsOf` read the table of user memberships.
 */
import { randomUUID } from "node:crypto";
import type { SpaceSummary } from "#shared/types/accounts.ts";
import type { MemberRole } from "#shared/types/member.ts";
import type { BookmarkRoots } from "../browsers/bookmark-roots.ts";
import type { Clock } from "../contract.ts";
import type { Database } from "../database.ts";
import type { Containers } from "../files/containers.ts";
import { refuseLongName } from "../long-names.ts";
import type { Callers } from "../sync/callers.ts";
import type { SyncedRows } from "../sync/synced-rows.ts";

interface Membership {
  id: string;
  space_id: string;
  user_id: string;
  role: MemberRole;
}

interface NewSpace {
  id: string;
  identifier: string;
}

/** The spaces and who belongs to them. A deleted space keeps its row, so that clients learn of it. */
export class Spaces {
  constructor(
    private readonly database: Database,
    private readonly rows: SyncedRows,
    private readonly callers: Callers,
    private readonly containers: Containers,
    private readonly bookmarkRoots: BookmarkRoots,
    private readonly clock: Clock,
  ) {}

  /**
   * Deleted spaces don't count, so deleting one makes room again under the `maxSpaces` limit that
   * the routes check.
   */
  get count(): number {
    const [row] = this.database.all("SELECT count(*) AS n FROM spaces WHERE deleted_at IS NULL");
    return row?.n as number;
  }

  /**
   * Does not look at `deleted_at`, so a deleted space is found too. A repeated request to create
   * it then gets the first answer again and makes no second space.
   */
  find(spaceId: string): NewSpace | null {
    const row = this.rows.read("spaces", spaceId);
    return row && { id: spaceId, identifier: row.identifier ?? "" };
  }

  exists(spaceId: string | null): boolean {
    // A space that was never there gives undefined, which is not null, so it counts as not
    // existing, just like a deleted one.
    return this.rows.read("spaces", spaceId)?.deleted_at === null;
  }

  /** Whether a user or computer belongs to a space that still exists. */
  hasMember(spaceId: string | null, identity: string): boolean {
    return this.callers.get(identity).spaces.has(spaceId ?? "") && this.exists(spaceId);
  }

  /** For a line that is open to a member: calls back when they lose the space, until the returned function is called. */
  onLoss(spaceId: string, identity: string, end: () => void): () => void {
    // The notice does not say who left what, so each one leads to a fresh check of this identity
    // and this space. `end` can be called more than once if further notices come before the
    // returned function is called.
    return this.callers.onLeave(() => {
      if (!this.hasMember(spaceId, identity)) end();
    });
  }

  /** Undefined for who is no member. */
  roleOf(spaceId: string, userId: string): MemberRole | undefined {
    return this.membershipOf(spaceId, userId)?.role;
  }

  adminsOf(spaceId: string): string[] {
    const admins = this.memberships("space_id = ? AND role = 'admin'", [spaceId]);
    return admins.map(({ user_id }) => user_id);
  }

  assistantOf(spaceId: string): string | null {
    const sql = "SELECT id FROM agents WHERE space_id = ? AND kind = 'space_assistant' LIMIT 1";
    return (this.database.all(sql, [spaceId])[0]?.id as string | undefined) ?? null;
  }

  summariesOf(userId: string): SpaceSummary[] {
    // Names that differ only in the case of ASCII letters sort as equal, and the id then keeps
    // their order stable.
    const found = this.database.all(
      `SELECT id, identifier, name, logo_path AS logoPath, created_at AS createdAt,
         updated_at AS updatedAt
       FROM spaces WHERE deleted_at IS NULL
         AND id IN (SELECT space_id FROM user_space_memberships WHERE user_id = ?)
       ORDER BY name COLLATE NOCASE, id`,
      [userId],
    );
    return found.map((row) => ({ ...row, logoPath: row.logoPath ?? undefined }) as SpaceSummary);
  }

  /** Makes a space with its first admin, its assistant and its storage. */
  create(
    adminId: string,
    name: string,
    wishedIdentifier = "",
    id: string = randomUUID(),
  ): NewSpace {
    refuseLongName(name);
    // A wish without usable characters falls back to the name, and such a name to "space". The
    // name "Blue Team!" without a wish gives "blue-team".
    const identifier = this.freeIdentifier(slugOf(wishedIdentifier) || slugOf(name) || "space");
    const assistant = { space_id: id, kind: "space_assistant", name: "Tovane", enabled: 1 };
    // All four steps hold or none does, so no space is left without an admin or an assistant.
    this.database.transaction(() => {
      this.rows.write("spaces", id, { name, identifier, ...this.newTimes() });
      this.join(id, adminId, "admin");
      this.rows.write("agents", randomUUID(), { ...assistant, ...this.newTimes() });
      this.containers.main(id);
    });
    return { id, identifier };
  }

  delete(spaceId: string): void {
    const now = this.clock.now();
    this.rows.write("spaces", spaceId, { deleted_at: now, updated_at: now });
  }

  /** Who is a member already stays what they are. */
  join(spaceId: string, userId: string, role: MemberRole): void {
    // This also holds when the role differs: joining as admin does not raise someone who is a
    // member already.
    if (this.membershipOf(spaceId, userId)) return;
    const membership = { space_id: spaceId, user_id: userId, role, ...this.newTimes() };
    this.rows.write("user_space_memberships", randomUUID(), membership);
    this.bookmarkRoots.add(spaceId, userId);
  }

  leave(spaceId: string, userId: string): void {
    const membership = this.membershipOf(spaceId, userId);
    if (!membership) return;
    this.database.transaction(() => {
      this.rows.write("user_space_memberships", membership.id, null);
      // This must come after the membership is gone. The query spares devices of current members,
      // so the user's own devices would be spared while the user still counts as one.
      this.removeComputersOf(spaceId, userId);
    });
  }

  /** A space that is left without an admin is deleted. */
  leaveAll(userId: string): void {
    // The list is read in full before the loop starts, so the removals inside it don't disturb it.
    for (const { space_id } of this.memberships("user_id = ?", [userId])) {
      this.leave(space_id, userId);
      // A space that was deleted earlier keeps its first `deleted_at`, because only an existing
      // one is deleted here.
      if (this.adminsOf(space_id).length === 0 && this.exists(space_id)) this.delete(space_id);
    }
  }

  /**
   * The devices and linked machines of a user have tokens of their own, by which they would still reach the space. A
   * device that members share stays.
   */
  private removeComputersOf(spaceId: string, userId: string) {
    // Picks the computers that the user has as a device or through an install token, minus those
    // that are also a device of someone who is still a member.
    const computers = this.database.all(
      `SELECT id FROM computer_space_memberships WHERE space_id = ?1
         AND computer_id IN (
           SELECT computer_id FROM devices WHERE user_id = ?2
           UNION SELECT computer_id FROM install_tokens WHERE user_id = ?2)
         AND computer_id NOT IN (SELECT computer_id FROM devices WHERE user_id IN (
           SELECT user_id FROM user_space_memberships WHERE space_id = ?1))`,
      [spaceId, userId],
    );
    for (const { id } of computers) this.rows.write("computer_space_memberships", String(id), null);
  }

  private membershipOf(spaceId: string, userId: string): Membership | undefined {
    return this.memberships("space_id = ? AND user_id = ?", [spaceId, userId])[0];
  }

  /**
   * The condition becomes part of the SQL text, so it must be a fixed string from this class.
   * Whatever comes from a caller belongs in `values`.
   */
  private memberships(condition: string, values: string[]): Membership[] {
    const sql = `SELECT id, space_id, user_id, role FROM user_space_memberships WHERE ${condition}`;
    return this.database.all(sql, values) as unknown as Membership[];
  }

  /**
   * Numbers start at 2: with "team" and "team-2" taken, "team" gives "team-3". The query also
   * finds "teamwork", which does no harm, since only exact matches count as taken. Identifiers of
   * deleted spaces are free again.
   */
  private freeIdentifier(slug: string): string {
    const similar = this.database.all(
      "SELECT identifier FROM spaces WHERE deleted_at IS NULL AND instr(identifier, ?) = 1",
      [slug],
    );
    const taken = new Set(similar.map(({ identifier }) => identifier));
    let identifier = slug;
    for (let number = 2; taken.has(identifier); number++) identifier = `${slug}-${number}`;
    return identifier;
  }

  private newTimes() {
    const now = this.clock.now();
    return { created_at: now, updated_at: now };
  }
}

function slugOf(text: string): string {
  return (text.toLowerCase().match(/[a-z0-9]+/g) ?? []).join("-");
}
