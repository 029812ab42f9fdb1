const uuid = /^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/i;

export function isUuid(id: unknown): id is string {
  return typeof id === "string" && uuid.test(id);
}

/** The service refuses a row whose id is no UUID, so such a row must not even reach the queue. */
export function assertUuidId(table: string, id: unknown): asserts id is string {
  if (isUuid(id)) return;
  throw new Error(`[db] Non-UUID id "${id}" for table "${table}"; would poison the upload queue`);
}
