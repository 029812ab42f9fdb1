import { join } from "node:path";
import { Worker } from "node:worker_threads";
import type { ChromeWebStoreBundle } from "#shared/types/extensions.ts";
import type { WantedPackage } from "./fetch-bundle.ts";

export type FetchOutcome = { bundle: ChromeWebStoreBundle } | { error: string };

interface Fetch {
  resolve(bundle: ChromeWebStoreBundle): void;
  reject(error: Error): void;
}

/** Runs for as long as packages are on their way. */
let thread: Worker | null = null;
const fetches = new Map<number, Fetch>();
let lastId = 0;

/** As `fetchBundle`, while the shell answers its pages as ever. */
export function fetchInThread(wanted: WantedPackage): Promise<ChromeWebStoreBundle> {
  thread ??= startThread();
  const id = ++lastId;
  thread.postMessage([id, wanted]);
  return new Promise((resolve, reject) => fetches.set(id, { resolve, reject }));
}

function startThread(): Worker {
  // The build puts it beside the shell's scripts.
  const worker = new Worker(join(import.meta.dirname, "extension-fetcher.js"));
  const end = () => {
    thread = null;
    void worker.terminate();
  };
  worker.on("message", ([id, outcome]: [number, FetchOutcome]) => {
    const fetch = fetches.get(id);
    fetches.delete(id);
    if ("bundle" in outcome) fetch?.resolve(outcome.bundle);
    else fetch?.reject(new Error(outcome.error));
    if (fetches.size === 0) end();
  });
  worker.on("error", (error) => {
    end();
    for (const { reject } of fetches.values()) reject(error);
    fetches.clear();
  });
  worker.unref();
  return worker;
}
