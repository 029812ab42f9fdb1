import { deterministicUuid } from "./deterministic-uuid.ts";

/** The id of a test user of the local service, which a page also knows while it is offline. */
export function testUserId(name: string): string {
  return deterministicUuid("test-user", name);
}
