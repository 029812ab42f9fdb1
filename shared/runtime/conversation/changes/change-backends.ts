/*
 * Gives changes to files on a computer and changes in a space's storage one interface for listing,
 * reading and restoring. The first kind is served by remote calls to the computer that the change
 * names, the second by HTTP routes under the current space. Each class gathers its addressing in
 * one private helper, which throws when the computer or the space is missing.
 */
import type {
  ChangeScope,
  CheckpointManifestReply,
  ManifestReply,
  RestoreReply,
  SnapshotReply,
  SnapshotVersion,
} from "../../../types/changes.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { readJsonResponse } from "../../ground/api/responses.ts";
import type { TurnChange } from "./turn-change.ts";

export interface RestoreOptions {
  /** Also files into which others have written since. */
  force: boolean;
}

/** Where the checkpoints of one type of change lie. */
export interface ChangeBackend {
  manifest(change: TurnChange): Promise<ManifestReply>;
  readSnapshot(change: TurnChange, path: string, version: SnapshotVersion): Promise<SnapshotReply>;
  /**
   * Partial, so a caller has to cope with any field of the reply being absent.
   */
  restore(
    change: TurnChange,
    scope: ChangeScope,
    options: RestoreOptions,
  ): Promise<Partial<RestoreReply>>;
}

export class FilesChangeBackend implements ChangeBackend {
  constructor(private readonly runtime: AppRuntime) {}

  async manifest(change: TurnChange): Promise<ManifestReply> {
    const reply = await this.call<CheckpointManifestReply>(change, "checkpoints.getManifest");
    // Of the states before and after, only their existence is passed on. A file created in the
    // turn has beforeExists false and afterExists true.
    const paths = reply.mutations.map(({ path, destinationPath, kind, before, after }) => ({
      path,
      destinationPath,
      kind,
      beforeExists: before.exists,
      afterExists: after.exists,
    }));
    const { revision, manifestHash } = reply;
    return { changeId: change.changeId, revision, manifestHash, paths };
  }

  readSnapshot(change: TurnChange, path: string, version: SnapshotVersion) {
    return this.call<SnapshotReply>(change, "checkpoints.readSnapshot", { path, version });
  }

  restore(change: TurnChange, scope: ChangeScope, { force }: RestoreOptions) {
    // Restoring goes back to the state before the change, so the version is fixed and not left to
    // the caller.
    const params = { scope, version: "before", force };
    return this.call<RestoreReply>(change, "checkpoints.restore", params);
  }

  private call<Reply>({ computerId, changeId }: TurnChange, method: string, params?: object) {
    if (!computerId) throw new Error("files changes require computerId");
    const { computer } = this.runtime;
    // The change's id serves as the checkpoint's id. The params are spread after it, so an entry
    // of that name would replace it.
    return computer.deviceRpc<Reply>(computerId, method, { checkpointId: changeId, ...params });
  }
}

export class StorageChangeBackend implements ChangeBackend {
  constructor(private readonly runtime: AppRuntime) {}

  manifest(change: TurnChange) {
    const route = "/spaces/:spaceId/changes/storage/:changeId/manifest";
    return readJsonResponse<ManifestReply>(
      this.runtime.api.rpc.get(route, { param: this.at(change) }),
    );
  }

  readSnapshot(change: TurnChange, path: string, version: SnapshotVersion) {
    const route = "/spaces/:spaceId/changes/storage/:changeId/snapshot";
    const request = { param: this.at(change), query: { path, version } };
    return readJsonResponse<SnapshotReply>(this.runtime.api.rpc.get(route, request));
  }

  restore(change: TurnChange, scope: ChangeScope, { force }: RestoreOptions) {
    const route = "/spaces/:spaceId/changes/storage/:changeId/restore";
    // Unlike the call for files, this names no version.
    const request = { param: this.at(change), json: { scope, force } };
    return readJsonResponse<RestoreReply>(this.runtime.api.rpc.post(route, request));
  }

  private at({ changeId }: TurnChange) {
    // Read at each call, so a request goes to the space that is current then, whichever one was
    // current when the change was made.
    const spaceId = this.runtime.space.currentSpaceId;
    if (!spaceId) throw new Error("Cannot call storage changes without an active space");
    return { spaceId, changeId };
  }
}
