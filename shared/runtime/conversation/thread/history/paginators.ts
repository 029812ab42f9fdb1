/*
 * Builds a paginator for root or activity pages; the definition id also picks the function that
 * turns a page key back into subscription parameters.
 */
import type { AppRuntime } from "../../../app-runtime.ts";
import { BucketPaginator } from "../../../ground/sync/bucket-paginator.ts";
import { activityPageParams, rootPageParams } from "./page-keys.ts";

export type BoundaryStatus = "idle" | "loading" | "error";

const paramsOf = { threadDetail: rootPageParams, threadActivity: activityPageParams };

export function currentSpaceScope({ space }: AppRuntime) {
  return space.currentSpaceId ? { type: "space" as const, id: space.currentSpaceId } : null;
}

/** Holds the subscriptions of a thread that somebody looks at. */
export function createPaginator(
  runtime: AppRuntime,
  definitionId: keyof typeof paramsOf,
  protectWhile: (key: string) => boolean = () => false,
): BucketPaginator {
  return new BucketPaginator({
    runtime,
    definitionId,
    paramsFor: paramsOf[definitionId],
    // A function rather than a value, so the space can be looked up again later; it gives null
    // while none is current.
    scope: () => currentSpaceScope(runtime),
    intent: () => "foreground",
    protectWhile,
  });
}
