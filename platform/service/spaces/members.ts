import { randomUUID } from "node:crypto";
import type { MemberRole } from "#shared/types/member.ts";
import type { User } from "../auth/users.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal } from "../refusal.ts";

/** A longer absence than most holidays. After it an invitation lets nobody in. */
const invitationMs = 14 * 86_400_000;

type Parts = Pick<ServiceParts, "clock" | "database" | "rows" | "spaces" | "users">;

/** What admins decide on who belongs to their spaces. Ids of another space are refused like unknown ones. */
export class Members {
  constructor(private readonly parts: Parts) {}

  /** Answers the id. An address that is invited already gets the new role. */
  invite(spaceId: string, invitedBy: string, email: string, role: MemberRole): string {
    const { clock, database, rows, spaces, users } = this.parts;
    const user = users.byAddress(email);
    if (user && spaces.roleOf(spaceId, user.id)) {
      throw new Refusal(409, "This person is a member of the space already.");
    }
    const sql = "SELECT id FROM space_invitations WHERE space_id = ? AND email = ?";
    const [known] = database.all(sql, [spaceId, email]);
    const id = String(known?.id ?? randomUUID());
    const now = clock.now();
    rows.write("space_invitations", id, {
      ...(!known && { created_at: now }),
      space_id: spaceId,
      email,
      role,
      invited_by: invitedBy,
      status: "pending",
      expires_at: now + invitationMs,
      updated_at: now,
    });
    return id;
  }

  revoke(spaceId: string, invitationId: string): void {
    const { rows } = this.parts;
    if (rows.read("space_invitations", invitationId)?.space_id !== spaceId) {
      throw new Refusal(404, "There is no such invitation.");
    }
    rows.write("space_invitations", invitationId, null);
  }

  /** Lets a user into the spaces that wait for their address, and answers those. */
  accept({ id, email }: User): string[] {
    const { clock, database, rows, spaces } = this.parts;
    return database.transaction(() => {
      const sql =
        "SELECT id, space_id, role FROM space_invitations WHERE email = ? AND expires_at > ?";
      const waiting = database.all(sql, [email, clock.now()]);
      for (const { id } of waiting) rows.write("space_invitations", String(id), null);
      const open = waiting.filter(({ space_id }) => spaces.exists(String(space_id)));
      for (const { space_id, role } of open) spaces.join(String(space_id), id, role as MemberRole);
      return open.map(({ space_id }) => String(space_id));
    });
  }

  removeExpired(): void {
    const { clock, database, rows } = this.parts;
    const sql = "SELECT id FROM space_invitations WHERE expires_at <= ?";
    for (const { id } of database.all(sql, [clock.now()])) {
      rows.write("space_invitations", String(id), null);
    }
  }

  /** Synced rows go to every member, so these stand in none. */
  addresses(spaceId: string): { userId: string; email: string }[] {
    const sql = `SELECT users.id AS userId, email FROM user_space_memberships
      JOIN users ON users.id = user_id WHERE space_id = ?`;
    return this.parts.database.all(sql, [spaceId]) as { userId: string; email: string }[];
  }

  changeRole(spaceId: string, adminId: string, membershipId: string, role: MemberRole): void {
    const { clock, rows } = this.parts;
    this.otherMember(spaceId, adminId, membershipId);
    rows.write("user_space_memberships", membershipId, { role, updated_at: clock.now() });
  }

  remove(spaceId: string, adminId: string, membershipId: string): void {
    this.parts.spaces.leave(spaceId, this.otherMember(spaceId, adminId, membershipId));
  }

  /** The user of a membership. An admin who changes the own one could leave the space without any. */
  private otherMember(spaceId: string, adminId: string, membershipId: string): string {
    const row = this.parts.rows.read("user_space_memberships", membershipId);
    if (row?.space_id !== spaceId) throw new Refusal(404, "There is no such member.");
    if (row.user_id === adminId) {
      throw new Refusal(403, "Only another admin can change your membership.");
    }
    return String(row.user_id);
  }
}
