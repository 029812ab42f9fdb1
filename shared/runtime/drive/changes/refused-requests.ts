/** The user's other requests need connections too. */
const MAX_REQUESTS = 4;

/** Sends a request for each item, a few at a time. Answers those for which it has failed. */
export async function refusedRequests<Item>(
  items: readonly Item[],
  send: (item: Item) => Promise<unknown>,
): Promise<Item[]> {
  const refused: Item[] = [];
  const waiting = items.values();
  const sendInTurn = async () => {
    for (const item of waiting) await send(item).catch(() => refused.push(item));
  };
  await Promise.all(Array.from({ length: MAX_REQUESTS }, sendInTurn));
  return refused;
}
