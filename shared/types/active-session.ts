/** Who a page works as. The id of a computer is empty while this device has none yet. */
export type ActiveSession =
  | { type: "user"; userId: string; email: string; image?: string }
  | { type: "computer"; computerId: string };

export function actorIdOf(session: ActiveSession): string {
  return session.type === "user" ? session.userId : session.computerId;
}
