import { fork } from "node:child_process";
import { once } from "node:events";
import { setTimeout as pause } from "node:timers/promises";
import { fileURLToPath } from "node:url";

const askEveryMs = 5;

/** Somebody who asks the service for next to nothing, all the time: what halts it, all wait for. */
export async function watchWaits(url: string) {
  const watcher = fork(fileURLToPath(import.meta.url), [url]);
  await once(watcher, "message");
  return {
    /** The longest wait for an answer since this was asked last. */
    async longest(): Promise<number> {
      watcher.send("longest");
      const [ms] = await once(watcher, "message");
      return ms;
    },
    stop: () => watcher.kill(),
  };
}

// In a process of its own, which nothing else keeps busy.
if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const url = `${process.argv[2]}/dev/inbox`;
  let longest = 0;
  process.on("disconnect", () => process.exit());
  process.on("message", async () => {
    // What halts the service now counts too.
    await ask();
    process.send?.(longest);
    longest = 0;
  });
  const ask = async () => {
    const startedAt = performance.now();
    await (await fetch(url)).text();
    longest = Math.max(longest, performance.now() - startedAt);
  };
  await ask();
  longest = 0;
  process.send?.("watching");
  for (;;) {
    await ask();
    await pause(askEveryMs);
  }
}
