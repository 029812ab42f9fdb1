import { searchFolder } from "#shared/device/search-folder.ts";
import type {
  ContentMatch,
  ContentSearchReply,
  FoundLine,
  UnsearchedContainer,
} from "#shared/types/content-search.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal } from "../refusal.ts";

interface SpaceSearch {
  query: string;
  limit: number;
  /** Nobody waits for the answer any more. */
  signal: AbortSignal;
}

/** Looks for a text in the files of a space, wherever they lie: on the service's disk, and on devices meanwhile. */
export async function searchSpace(
  { containers, deviceFolders }: ServiceParts,
  spaceId: string,
  { query, limit, signal }: SpaceSearch,
  requireDevice: (computerId: string) => Promise<void>,
): Promise<ContentSearchReply> {
  const contentMatches: ContentMatch[] = [];
  const unsearched: UnsearchedContainer[] = [];
  const add = (containerId: string, lines: FoundLine[]) => {
    const rest = lines.slice(0, limit - contentMatches.length);
    contentMatches.push(...rest.map((line) => ({ containerId, ...line })));
  };

  const enough = new AbortController();
  const whileWanted = AbortSignal.any([signal, enough.signal]);
  const searchDevice = async (containerId: string) => {
    const folder = deviceFolders.find(spaceId, containerId);
    if (!folder) throw new Refusal(503, "computer_offline");
    await requireDevice(folder.computerId);
    return deviceFolders.search(folder, { query, limit }, whileWanted);
  };
  const all = containers.ofSpace(spaceId);
  const onDevices = all
    .filter(({ folder }) => !folder)
    .map(async ({ id }) => {
      const found = await searchDevice(id).catch((error) => {
        return { lines: [], isWhole: false, isOffline: error.message === "computer_offline" };
      });
      return { id, isOffline: false, ...found };
    });

  for (const { id, folder } of all) {
    if (!folder) continue;
    const wanted = limit - contentMatches.length;
    if (wanted === 0) break;
    add(id, await searchFolder(folder, { query, limit: wanted, signal }));
  }
  if (contentMatches.length === limit) {
    enough.abort();
    return { contentMatches };
  }
  for (const { id, lines, isWhole, isOffline } of await Promise.all(onDevices)) {
    add(id, lines);
    if (!isWhole) unsearched.push({ containerId: id, isOffline });
  }
  return { contentMatches, unsearched };
}
