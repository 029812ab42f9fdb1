/*
 * Joins the membership and invitation rows of the open space with the addresses that its admins
 * may see. Reads come from the rows, while the changes are requests to the service that touch no
 * list here. The user's own membership row decides `isAdmin`, which in turn decides whether
 * `MemberAddresses` gets any ids to ask for, so a change of role loads the addresses or drops
 * them.
 */
import { t } from "@lingui/core/macro";
import { action, computed, observable, runInAction } from "mobx";
import { selectMembers, selectPendingInvitations } from "../../../sync/queries/members.ts";
import type { MemberRole } from "../../../types/member.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { failureText } from "../../ground/api/failure-text.ts";
import { expectOkResponse } from "../../ground/api/responses.ts";
import type { RouteClient } from "../../ground/api/route-client.ts";
import { SpaceRows } from "../../ground/sync/space-rows.ts";
import { MemberAddresses } from "./member-addresses.ts";

/** A row of `user_space_memberships`. */
export type Membership = { id: string; user_id: string; role: MemberRole };

/** A row of `space_invitations`. */
export type Invitation = { id: string; email: string; role: MemberRole };

/** Who belongs to the open space and who is invited, and what its admins change of that. */
export class SpaceMembers {
  @observable accessor inviting = false;
  /** Why the last invitation has failed. */
  @observable accessor error: string | null = null;
  private readonly memberRows: SpaceRows<Membership>;
  private readonly invitationRows: SpaceRows<Invitation>;
  private readonly addresses: MemberAddresses;

  constructor(private readonly runtime: AppRuntime) {
    this.memberRows = new SpaceRows(runtime, selectMembers);
    this.invitationRows = new SpaceRows(runtime, selectPendingInvitations);
    // Has to come after the rows: the reaction in `MemberAddresses` fires within its constructor
    // and reads `members` through this function. It tracks what it reads there, so a new member or
    // a new role sets off another load.
    this.addresses = new MemberAddresses(runtime, () =>
      this.isAdmin ? this.members.map(({ user_id }) => user_id) : [],
    );
  }

  close() {
    this.memberRows.close();
    this.invitationRows.close();
    this.addresses.close();
  }

  get members(): readonly Membership[] {
    return this.memberRows.rows;
  }

  get invitations(): readonly Invitation[] {
    return this.invitationRows.rows;
  }

  /**
   * Null while no user is active, before the user's row is there, or if the user doesn't belong to
   * the space. `isAdmin` is false in each case, and no address is asked for.
   */
  @computed get currentMembership(): Membership | null {
    const userId = this.runtime.session.user?.id;
    return this.members.find(({ user_id }) => user_id === userId) ?? null;
  }

  @computed get isAdmin(): boolean {
    return this.currentMembership?.role === "admin";
  }

  /** Only admins are told it. */
  addressOf(userId: string): string | undefined {
    return this.addresses.known.get(userId);
  }

  /**
   * Reads the observable map, so a view that observes it goes from the shortened id to the address
   * once that is loaded.
   */
  nameOf(member: Membership): string {
    const address = this.addressOf(member.user_id);
    return memberDisplayName(member, this.runtime.session.user, address);
  }

  @action clearError() {
    this.error = null;
  }

  /** Answers whether it worked; if not, `error` says why. */
  async invite(email: string, role: MemberRole = "member"): Promise<boolean> {
    const { api, space } = this.runtime;
    const param = { spaceId: space.currentSpaceId ?? "" };
    if (!param.spaceId) return false;
    // The old failure goes in the same action, so no view shows it beside the new attempt.
    runInAction(() => {
      this.inviting = true;
      this.error = null;
    });
    let error: string | null = null;
    try {
      await expectOkResponse(
        api.rpc.post("/spaces/:spaceId/invitations", { param, json: { email, role } }),
      );
    } catch (thrown) {
      error = failureText(thrown);
    }
    // What follows an await is outside any action, hence a second one. It runs after success and
    // failure alike, because the catch keeps the error as text.
    runInAction(() => {
      this.inviting = false;
      this.error = error;
    });
    return error === null;
  }

  revokeInvitation(id: string): Promise<boolean> {
    return this.change(id, (rpc, param) =>
      rpc.delete("/spaces/:spaceId/invitations/:id", { param }),
    );
  }

  changeRole(id: string, role: MemberRole): Promise<boolean> {
    return this.change(id, (rpc, param) =>
      rpc.patch("/spaces/:spaceId/members/:id", { param, json: { role } }),
    );
  }

  removeMember(id: string): Promise<boolean> {
    return this.change(id, (rpc, param) => rpc.delete("/spaces/:spaceId/members/:id", { param }));
  }

  /** Answers whether it worked; if not, a toast tells why. The lists change with the rows. */
  private async change(
    id: string,
    send: (rpc: RouteClient, param: { spaceId: string; id: string }) => Promise<Response>,
  ): Promise<boolean> {
    const { api, space, toast } = this.runtime;
    // Read once, before the request, so a switch of space during the wait doesn't redirect the
    // change.
    const spaceId = space.currentSpaceId;
    if (!spaceId) return false;
    try {
      await expectOkResponse(send(api.rpc, { spaceId, id }));
      return true;
    } catch (error) {
      toast.error(failureText(error));
      return false;
    }
  }
}

/** Makes them with the first view that shows them. */
export function membersOf(runtime: AppRuntime): SpaceMembers {
  // Later calls get the same instance for as long as the place holds it, so the rows and addresses
  // are loaded once for all views.
  runtime.membership.store ??= new SpaceMembers(runtime);
  return runtime.membership.store;
}

/** Who is no admin knows others by their ids alone. */
function memberDisplayName({ user_id: id }: Membership, user: User | null, address?: string) {
  // `||` and not `??`, because `syncAuth` stores an empty e-mail when it knows none.
  if (id === user?.id) return user.email || t`You`;
  // The id "3f2a9c1e-77b4-4d10-9a55-0c6de81bf2a7" becomes "3f2a9c1e…f2a7".
  return address ?? `${id.slice(0, 8)}…${id.slice(-4)}`;
}

interface User {
  id: string;
  email?: string;
}
