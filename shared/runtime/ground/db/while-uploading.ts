import type { AppRuntime } from "../../app-runtime.ts";

/** A line on which nothing has moved for so long will not bring the rest either. */
export const uploadPatienceMs = 4_000;
const pollMs = 200;

/** Gives what waits the time to reach the service, for as long as `countLeft` falls. */
export async function waitWhileUploading(
  { syncStatus }: Pick<AppRuntime, "syncStatus">,
  countLeft: () => Promise<number>,
  patienceMs = () => uploadPatienceMs,
) {
  if (syncStatus.isPausing) syncStatus.retryConnection();
  let left = await countLeft();
  for (let movedAt = Date.now(); left > 0 && Date.now() - movedAt < patienceMs(); ) {
    await new Promise((resolve) => setTimeout(resolve, pollMs));
    const now = await countLeft();
    if (now < left) movedAt = Date.now();
    left = now;
  }
}
