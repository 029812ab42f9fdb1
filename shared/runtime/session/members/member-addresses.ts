import { compareStructural, observableRef, reaction, runInAction } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import { readJsonResponse } from "../../ground/api/responses.ts";
import { Disposers } from "../../ground/stores/disposers.ts";

const none: ReadonlyMap<string, string> = new Map();

interface Reply {
  members: { userId: string; email: string }[];
}

/** The e-mail addresses of a space's members. Its admins alone are told them, so no synced row has them. */
export class MemberAddresses {
  /** By the ids of the users. */
  @observableRef accessor known = none;
  private readonly disposers = new Disposers();
  private generation = 0;

  /** `userIds` are those who belong to the open space, and empty for who is no admin there. */
  constructor(
    private readonly runtime: AppRuntime,
    userIds: () => readonly string[],
  ) {
    const { broadcast, space } = runtime;
    this.disposers.add(
      reaction(
        () => ({ spaceId: space.currentSpaceId, userIds: userIds() }),
        ({ spaceId, userIds }) => void this.load(userIds.length > 0 ? spaceId : null),
        { fireImmediately: true, equals: compareStructural },
      ),
      broadcast.onConnected(() => {
        const isMissing = userIds().some((id) => !this.known.has(id));
        if (isMissing) void this.load(space.currentSpaceId);
      }),
    );
  }

  close() {
    this.disposers.dispose();
  }

  private async load(spaceId: string | null) {
    const generation = ++this.generation;
    const known = spaceId ? await this.ask(spaceId) : none;
    if (!known || generation !== this.generation) return;
    runInAction(() => {
      this.known = known;
    });
  }

  /** Null without an answer: the members go by their ids then, until the service can be reached again. */
  private async ask(spaceId: string): Promise<ReadonlyMap<string, string> | null> {
    const answer = this.runtime.api.rpc.get("/spaces/:spaceId/members", { param: { spaceId } });
    try {
      const { members } = await readJsonResponse<Reply>(answer);
      return new Map(members.map(({ userId, email }) => [userId, email]));
    } catch {
      return null;
    }
  }
}
