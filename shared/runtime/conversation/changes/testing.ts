import type { TurnChangePath } from "./turn-change.ts";

/** A pending file in the storage, whose change has not been synced. */
export function testChangePath(id: string, values?: Partial<TurnChangePath>): TurnChangePath {
  const { messageId = "reply", spaceId = "space" } = values ?? {};
  return {
    ...{ id, messageId, spaceId, threadId: "thread", userId: "anna", createdAt: 1, updatedAt: 1 },
    ...{ turnChangeId: `change-${messageId}`, changeId: `checkpoint-${messageId}` },
    type: "storage",
    containerId: "main",
    path: `${spaceId}/main/${id}`,
    kind: "write",
    status: "pending",
    turnChangeStatus: "pending",
    ...values,
  };
}
