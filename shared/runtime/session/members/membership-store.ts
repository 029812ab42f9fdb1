import { compareStructural, reaction } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import { readJsonResponse } from "../../ground/api/responses.ts";
import { whenIdle } from "../../ground/page/when-idle.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import { StorePlace } from "../../ground/stores/store-place.ts";
import type { SpaceMembers } from "./space-members.ts";

/** Someone who waits for an invitation should not have to reload the page when it comes. */
const invitationCheckMs = 10_000;

/** Lets the user into the spaces that have invited them, and holds the members of the open one (`membersOf`). */
export class MembershipStore extends StorePlace<SpaceMembers> {
  private readonly disposers = new Disposers();
  private cancel = () => {};

  constructor(private readonly runtime: AppRuntime) {
    super();
  }

  override init() {
    const { session, space } = this.runtime;
    const accept = () => void this.acceptPendingInvitations().catch(() => {});
    this.disposers.add(
      reaction(
        () => [session.user?.id, space.membershipState === "empty", space.spacesReady],
        ([userId, hasNoSpace, areSpacesKnown]) => {
          this.cancel();
          this.cancel = () => {};
          if (!userId) return;
          // Who has no space is asked to make one, and would rather enter the one that waits.
          if (hasNoSpace) {
            accept();
            const timer = setInterval(accept, invitationCheckMs);
            this.cancel = () => clearInterval(timer);
          } else if (areSpacesKnown) {
            this.cancel = whenIdle(accept);
          }
        },
        { fireImmediately: true, equals: compareStructural },
      ),
      this.runtime.onBecameVisible(accept),
      // A window that others cover counts as seen all the time.
      this.runtime.onFocused(accept),
      () => this.cancel(),
    );
  }

  override close() {
    this.disposers.dispose();
    super.close();
  }

  /** Answers the spaces. Their rows come by sync. */
  async acceptPendingInvitations(): Promise<string[]> {
    const { api, auth } = this.runtime;
    if (!(await auth.initTokenResult()).ok) return [];
    const answer = api.rpc.post("/invitations/accept");
    return (await readJsonResponse<{ accepted?: string[] }>(answer)).accepted ?? [];
  }
}
