import type { Spaces } from "../../spaces/spaces.ts";
import type { Callers } from "../../sync/callers.ts";
import type { AdmissionParts } from "./admission.ts";
import { endTurns } from "./end-turns.ts";

/** Ends what the agent does in a space for somebody who does not belong to it any more. */
export class Departures {
  constructor(
    private readonly parts: AdmissionParts,
    private readonly spaces: Spaces,
    callers: Callers,
  ) {
    callers.onLeave((memberships) => {
      if (memberships.some(({ user_id }) => user_id)) this.settle();
    });
  }

  settle(): void {
    endTurns(this.parts, ({ spaceId, userId }) => !this.spaces.hasMember(spaceId, userId));
  }
}
