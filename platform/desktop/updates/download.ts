import { createHash } from "node:crypto";
import { createReadStream, createWriteStream, existsSync, statSync } from "node:fs";
import { rm } from "node:fs/promises";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { setTimeout as wait } from "node:timers/promises";
import { fetchWeb } from "#shared/device/fetch-web.ts";
import type { Release } from "./release.ts";

/** Without a byte for so long the line counts as broken. */
const patienceMs = 30_000;

/** Between two pieces of an archive, for the calls of pages that wait meanwhile. */
const pauseMs = 1;

/**
 * Loads the archive of a release into a file, and goes on where it stopped the last time. Rejects for one that is not
 * the release's, which is gone then.
 */
export async function downloadArchive(
  { size, sha512 }: Release,
  url: URL,
  file: string,
  tellPercent: (percent: number) => void,
) {
  const loaded = existsSync(file) ? statSync(file).size : 0;
  if (loaded < size) await load(url, file, { loaded, size, tellPercent });
  if (statSync(file).size === size && (await digestOf(file)) === sha512) return;
  await rm(file);
  throw new Error("The archive of the update is damaged.");
}

interface Progress {
  loaded: number;
  size: number;
  tellPercent(percent: number): void;
}

async function load(url: URL, file: string, progress: Progress) {
  const { size, tellPercent } = progress;
  const line = new AbortController();
  const hangUp = () => line.abort(new Error("The server of the update has stopped answering."));
  let timer = setTimeout(hangUp, patienceMs);
  try {
    const headers = progress.loaded ? { range: `bytes=${progress.loaded}-` } : undefined;
    const answer = await fetchWeb(url, { headers, signal: line.signal });
    if (!answer.ok || !answer.body) throw new Error(`${url} answered ${answer.status}.`);
    const goesOn = answer.status === 206;
    let loaded = goesOn ? progress.loaded : 0;
    const count = async function* (chunks: AsyncIterable<Uint8Array>) {
      for await (const chunk of chunks) {
        clearTimeout(timer);
        timer = setTimeout(hangUp, patienceMs);
        loaded += chunk.byteLength;
        if (loaded > size)
          throw new Error("The archive of the update is larger than it should be.");
        tellPercent((100 * loaded) / size);
        yield chunk;
        await wait(pauseMs);
      }
    };
    const target = createWriteStream(file, { flags: goesOn ? "a" : "w" });
    await pipeline(Readable.fromWeb(answer.body as never), count, target);
  } finally {
    clearTimeout(timer);
    line.abort();
  }
}

async function digestOf(file: string): Promise<string> {
  const hash = createHash("sha512");
  for await (const chunk of createReadStream(file)) {
    hash.update(chunk);
    await wait(pauseMs);
  }
  return hash.digest("hex");
}
