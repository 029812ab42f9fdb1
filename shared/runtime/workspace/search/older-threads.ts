import type { AppRuntime } from "../../app-runtime.ts";
import { readJsonResponse } from "../../ground/api/responses.ts";
import type { PoolThread } from "./search-pools.ts";
import { searchLikePattern, searchWords } from "./search-text.ts";

/** The service is not asked for each letter. */
const pauseMs = 200;

/**
 * The threads that a search has not found on this device, which holds the newest few of each agent alone. None when the
 * service can't be reached, or when nobody wants them any more.
 */
export async function findOlderThreads(
  { api, space }: AppRuntime,
  query: string,
  found: readonly { id: string }[],
  isWanted: () => boolean,
): Promise<PoolThread[]> {
  const { currentSpaceId: spaceId } = space;
  if (!spaceId || searchWords(query).length === 0) return [];
  await new Promise((resolve) => setTimeout(resolve, pauseMs));
  if (!isWanted()) return [];
  const request = { param: { spaceId }, query: { title: searchLikePattern(query) } };
  const answer = api.rpc.get("/spaces/:spaceId/threads", request);
  const { threads } = await readJsonResponse<{ threads: { id: string; title: string | null }[] }>(
    answer,
  ).catch(() => ({ threads: [] }));
  const foundIds = new Set(found.map(({ id }) => id));
  const older = threads.filter(({ id }) => !foundIds.has(id));
  return isWanted() ? older.map(({ id, title }) => ({ id, label: title ?? "" })) : [];
}
