/*
 * Fetches each requested package and posts the outcome under the request's id, so overlapping
 * requests stay apart; a failure is sent as text and doesn't reject.
 */
import { parentPort } from "node:worker_threads";
import { toError } from "#shared/to-error.ts";
import { fetchBundle, type WantedPackage } from "./fetch-bundle.ts";
import type { FetchOutcome } from "./fetch-in-thread.ts";

// The thread that `fetchInThread` starts.

parentPort?.on("message", async ([id, wanted]: [number, WantedPackage]) => {
  const outcome: FetchOutcome = await fetchBundle(wanted).then(
    (bundle) => ({ bundle }),
    (error) => ({ error: toError(error).message }),
  );
  parentPort?.postMessage([id, outcome]);
});
