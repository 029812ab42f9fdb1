import { FolderSearch } from "#shared/device/search-folder.ts";
import type {
  ContentMatch,
  ContentSearchReply,
  FoundLine,
  UnsearchedContainer,
} from "#shared/types/content-search.ts";
import { computerOffline } from "#shared/types/failure-codes.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal } from "../refusal.ts";

interface SpaceSearch {
  query: string;
  limit: number;
  /** Nobody waits for the answer any more. */
  signal: AbortSignal;
}

/** The last lines that come from a container. */
interface LastLines {
  id: string;
  lines: FoundLine[];
  isWhole: boolean;
  isOffline?: boolean;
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
  const missing = () => limit - contentMatches.length;
  const add = (containerId: string, lines: FoundLine[]) => {
    contentMatches.push(...lines.slice(0, missing()).map((line) => ({ containerId, ...line })));
  };
  const addLast = ({ id, lines, isWhole, isOffline = false }: LastLines) => {
    if (!isWhole || lines.length > missing()) unsearched.push({ containerId: id, isOffline });
    add(id, lines);
  };

  const enough = new AbortController();
  const whileWanted = AbortSignal.any([signal, enough.signal]);
  const searchDevice = async (containerId: string) => {
    const folder = deviceFolders.find(spaceId, containerId);
    if (!folder) throw new Refusal(503, computerOffline);
    await requireDevice(folder.computerId);
    const { lines, isWhole } = await deviceFolders.search(folder, { query, limit }, whileWanted);
    // An older program there says so only when the search took too long.
    return { lines, isWhole: isWhole && lines.length < limit };
  };
  const all = containers.ofSpace(spaceId);
  const onDevices = all
    .filter(({ folder }) => !folder)
    .map(async ({ id }): Promise<LastLines> => {
      const found = await searchDevice(id).catch((error) => {
        return { lines: [], isWhole: false, isOffline: error.message === computerOffline };
      });
      return { id, ...found };
    });

  const here = all.flatMap(({ id, folder }) => {
    return folder ? { id, search: new FolderSearch(folder, { query, signal }) } : [];
  });
  for (const { id, search } of here) add(id, await search.findOwn(missing()));
  if (missing() === 0) enough.abort();
  const inOthers: LastLines[] = [];
  let room = missing();
  for (const { id, search } of here) {
    const lines = await search.findInOthers(room);
    inOthers.push({ id, lines, isWhole: search.isWhole });
    room -= lines.length;
  }
  // What members have on devices comes before what programs have made here.
  for (const found of await Promise.all(onDevices)) addLast(found);
  for (const found of inOthers) addLast(found);
  return { contentMatches, unsearched };
}
