import { statfs } from "node:fs/promises";
import { availableParallelism, freemem, loadavg, totalmem } from "node:os";

/** How busy the machine of the service is, and how full the disk that a folder lies on. */
export async function machineStats(folder: string) {
  const { bavail, blocks, bsize } = await statfs(folder);
  const load = (loadavg()[0] ?? 0) / availableParallelism();
  return {
    cpu: { loadPercent: Math.min(100, Math.round(100 * load)) },
    memory: { usedBytes: totalmem() - freemem(), totalBytes: totalmem() },
    disk: [{ usedBytes: (blocks - bavail) * bsize, totalBytes: blocks * bsize }],
  };
}
