/** A message as a row or as a record. */
export interface OrderedMessage {
  id?: string | null;
  global_message_order?: number | null;
  globalMessageOrder?: number | null;
  created_at?: number | null;
  createdAt?: number | null;
}

/** The order of a thread. Messages that the service has not numbered yet come last. */
export function compareMessageOrder(a: OrderedMessage, b: OrderedMessage): number {
  const difference = orderOf(a) - orderOf(b) || timeOf(a) - timeOf(b);
  if (difference !== 0) return difference;
  const [first, second] = [a.id ?? "", b.id ?? ""];
  return first < second ? -1 : Number(first > second);
}

/** The same order for ORDER BY. */
export const messageOrderSql =
  "CASE WHEN global_message_order IS NULL THEN 1 ELSE 0 END ASC, global_message_order ASC, created_at ASC, id ASC";

function orderOf(message: OrderedMessage): number {
  return message.global_message_order ?? message.globalMessageOrder ?? Number.MAX_SAFE_INTEGER;
}

function timeOf(message: OrderedMessage): number {
  return message.created_at ?? message.createdAt ?? 0;
}
