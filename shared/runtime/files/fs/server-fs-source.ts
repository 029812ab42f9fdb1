/*
 * Lists folders, loads trees and reads files over HTTP, and turns the change messages of the space
 * into single events. Listings and trees share one path through `ask`, which adds the current
 * space and a time limit and translates failures into the errors of the file cache. File contents
 * are fetched apart from that, as raw bytes. Watching needs no call, so `subscribeEvents` depends
 * on no earlier step.
 */
import { isNetworkError } from "../../../http/network-error.ts";
import { directoryNotFound } from "../../../types/failure-codes.ts";
import { fsContentPath } from "../../../url/api-path.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { hasCode, readJsonResponse } from "../../ground/api/responses.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import { joinFsPath } from "../drive/node-keys.ts";
import {
  FsCacheDirectoryNotFoundError,
  FsCacheNetworkError,
  type FsChangeEvent,
  type FsListing,
  type FsSource,
  type FsTreeListing,
} from "./fs-source.ts";

const requestLimitMs = 30_000;

/** Asks the service, which reaches every container of the space, and hears of changes on the space's stream. */
export class ServerFsSource implements FsSource {
  constructor(private readonly runtime: AppRuntime) {}

  listDirectory(
    containerId: string,
    path: string,
    { limit = 1000, cursor }: { limit?: number; cursor?: string | null } = {},
  ): Promise<FsListing> {
    // The cursor goes out as `after`; null becomes undefined, as for a first page.
    const query = { containerId, path, limit, after: cursor ?? undefined };
    return this.ask("/spaces/:spaceId/fs", query, "fs resource listing");
  }

  loadTree(
    containerId: string,
    path: string,
    { budget = 5000, minDepth = 2 }: { budget?: number; minDepth?: number } = {},
  ): Promise<FsTreeListing> {
    return this.ask("/spaces/:spaceId/fs/tree", { containerId, path, budget, minDepth }, "fs/tree");
  }

  /** The service watches what it has listed by itself. */
  async watchRoot() {}

  async unwatchRoot() {}

  subscribeEvents(containerId: string, onEvent: (event: FsChangeEvent) => void): Disposer {
    return this.runtime.broadcast.onFsChanges((changes) => {
      if (changes.containerId !== containerId) return;
      // A message names one folder and the entries that came or went there. With two added and one
      // deleted it makes three events, the creations first; `modify` is not told from here.
      const { path: parentDirPath, added = [], deleted = [] } = changes;
      const tell = (type: FsChangeEvent["type"], name: string) =>
        onEvent({ type, path: joinFsPath(parentDirPath, name), parentDirPath });
      for (const { name } of added) tell("create", name);
      for (const name of deleted) tell("delete", name);
    });
  }

  async readFile(containerId: string, path: string): Promise<Uint8Array> {
    const address = fsContentPath(this.spaceId, containerId, path);
    const response = await this.runtime.api.fetch(address);
    if (!response.ok) throw new Error(`readFile failed: HTTP ${response.status}`);
    return new Uint8Array(await response.arrayBuffer());
  }

  /**
   * Read anew for each request. Both callers are async, so without a space their promise rejects
   * instead of the call throwing.
   */
  private get spaceId(): string {
    const { currentSpaceId } = this.runtime.space;
    if (!currentSpaceId) throw new Error("ServerFsSource: no current space");
    return currentSpaceId;
  }

  private async ask<Answer>(
    route: "/spaces/:spaceId/fs" | "/spaces/:spaceId/fs/tree",
    query: Record<string, string | number | undefined>,
    what: string,
  ): Promise<Answer> {
    const request = { param: { spaceId: this.spaceId }, query };
    const signal = AbortSignal.timeout(requestLimitMs);
    const answer = this.runtime.api.rpc.get(route, request, { signal });
    return readJsonResponse<Answer>(answer, (status) => `HTTP ${status}`).catch((error) => {
      // The code of the answer is checked first, so that a missing folder is told apart from a
      // failed connection. What is neither goes on unchanged.
      if (hasCode(error, directoryNotFound)) throw new FsCacheDirectoryNotFoundError(what);
      throw isNetworkError(error) ? new FsCacheNetworkError(what) : error;
    });
  }
}
