import { useEffect, useReducer } from "react";
import { runtime } from "../../runtime.ts";

/** The URLs of stored files of the open space, as far as they are known; the others are fetched. */
export function useAttachmentUrls(paths: readonly string[]): Map<string, string> {
  const { files, space } = runtime;
  const spaceId = space.currentSpaceId;
  const [, drawAgain] = useReducer((count: number) => count + 1, 0);

  const urls = new Map<string, string>();
  for (const path of paths) {
    const url = spaceId && files.getCachedFileUrl(spaceId, path);
    if (url) urls.set(path, url);
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: the paths count by what they say
  useEffect(() => {
    if (!spaceId) return;
    for (const path of paths.filter((wanted) => !urls.has(wanted))) {
      void files.resolveFileUrl(spaceId, path).then((url) => url && drawAgain());
    }
  }, [spaceId, paths.join()]);

  return urls;
}
