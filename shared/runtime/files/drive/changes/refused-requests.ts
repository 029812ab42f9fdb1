import { toError } from "../../../../to-error.ts";

/** The user's other requests need connections too. */
const maxRequests = 4;

/** Sends a request for each item, a few at a time. Answers those for which it has failed, with the reasons. */
export async function refusedRequests<Item>(
  items: readonly Item[],
  send: (item: Item) => Promise<unknown>,
): Promise<Map<Item, string>> {
  const refused = new Map<Item, string>();
  const waiting = items.values();
  const sendInTurn = async () => {
    for (const item of waiting) {
      await send(item).catch((error) => refused.set(item, toError(error).message));
    }
  };
  await Promise.all(Array.from({ length: maxRequests }, sendInTurn));
  return refused;
}
