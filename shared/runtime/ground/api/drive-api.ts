import { t } from "@lingui/core/macro";
import { textOf } from "../../../json.ts";
import type {
  DeletionsReply,
  MovedEntryReply,
  RefusalsReply,
  RestorationsReply,
  TransfersReply,
  TrashedFile,
  TrashedFilesReply,
} from "../../../types/file-changes.ts";
import type { FsMove } from "../../../types/realtime.ts";
import { fsContentPath, pathSegment } from "../../../url/api-path.ts";
import type { ApiClient } from "./api-client.ts";
import { expectOkResponse, readBody, readJsonResponse } from "./responses.ts";

export interface ContainerTransfer {
  sourceContainerId: string;
  targetContainerId: string;
  moves: readonly (readonly [sourcePath: string, targetPath: string])[];
}

/** What was deleted. A service that answers no id brings back what was deleted last at the path. */
export type TrashedPlace = Pick<TrashedFile, "containerId" | "path"> & { id?: string };

/** Where the file of a skill lies. */
export interface SkillPlace {
  containerId: string;
  filePath: string;
}

export interface CloneResult {
  errors?: unknown[];
  checkoutComputerId?: string;
  checkoutPath?: string;
}

/**
 * What the service does with the files of a space. It may know no lists: one file or folder is named by itself, and its
 * refusal is that of the request. The answer may be empty then.
 */
export class DriveApi {
  constructor(private readonly api: ApiClient) {}

  driveCreateFsEntry(spaceId: string, containerId: string, path: string, type: "file" | "dir") {
    const request = { param: { spaceId }, json: { containerId, path, type } };
    return expectOkResponse(
      this.api.sendUntilAnswered((options) =>
        this.api.rpc.post("/spaces/:spaceId/fs/create", request, options),
      ),
    );
  }

  /** By the old paths. Answers those of several that stay, with the reasons. */
  driveRenameFsEntries(
    spaceId: string,
    containerId: string,
    moves: ReadonlyMap<string, string>,
  ): Promise<Map<string, string>> {
    const [[oldPath, newPath] = [], ...others] = moves;
    const asked = others.length > 0 ? { moves: [...moves] } : { oldPath, newPath };
    const request = { param: { spaceId }, json: { containerId, ...asked } };
    const answer = this.api.sendUntilAnswered((options) =>
      this.api.rpc.post("/spaces/:spaceId/fs/rename", request, options),
    );
    return refusalsIn(answer);
  }

  /** Where a file lies that was renamed or moved away from here; null when the service doesn't know. */
  async driveFindMoved(
    spaceId: string,
    { containerId, path }: FsMove["from"],
  ): Promise<FsMove["to"] | null> {
    const request = { param: { spaceId }, query: { containerId, path } };
    const answer = await this.api.rpc.get("/spaces/:spaceId/fs/moved", request);
    // Not even the container is there any more.
    if (answer.status === 404) return null;
    return (await readJsonResponse<MovedEntryReply>(answer)).place;
  }

  /** Into the trash. What is gone already counts as deleted. */
  async driveDeleteFsEntries(
    spaceId: string,
    containerId: string,
    paths: readonly string[],
  ): Promise<{ trashed: TrashedPlace[]; refused: ReadonlyMap<string, string> }> {
    const [path = "", ...others] = paths;
    const asked = others.length > 0 ? { paths } : { path };
    const request = { param: { spaceId }, json: { containerId, ...asked } };
    const answer = await this.api.sendUntilAnswered((options) =>
      this.api.rpc.post("/spaces/:spaceId/fs/delete", request, options),
    );
    if (others.length > 0) {
      const { trashed, refused } = await readJsonResponse<DeletionsReply>(answer);
      const places = trashed.map(([path, id]) => ({ containerId, path, id }));
      return { trashed: places, refused: new Map(refused) };
    }
    if (answer.status === 404) return { trashed: [], refused: new Map() };
    await expectOkResponse(answer);
    const id = textOf((await readBody(answer)).id);
    return { trashed: [{ containerId, path, id }], refused: new Map() };
  }

  /** Who has disconnected a repository, and its name. */
  driveDisconnectedFolder(spaceId: string, itemId: string): Promise<{ name: string; by: string }> {
    const request = { param: { spaceId, itemId } };
    return readJsonResponse(this.api.rpc.get("/spaces/:spaceId/git/disconnected/:itemId", request));
  }

  async driveTrashedFiles(spaceId: string): Promise<TrashedFile[]> {
    const request = { param: { spaceId } };
    const answer = this.api.rpc.get("/spaces/:spaceId/fs/trash", request);
    return (await readJsonResponse<TrashedFilesReply>(answer)).files;
  }

  /** Out of the trash. Answers the paths of those that are back. */
  async driveRestoreFsEntries<File extends TrashedPlace>(
    spaceId: string,
    files: readonly File[],
  ): Promise<Map<File, string>> {
    const [file, ...others] = files;
    if (!file) return new Map();
    const { containerId, path, id } = file;
    const json = others.length > 0 ? { ids: files.map(({ id }) => id) } : { containerId, path, id };
    const request = { param: { spaceId }, json };
    const answer = this.api.sendUntilAnswered((options) =>
      this.api.rpc.post("/spaces/:spaceId/fs/restore", request, options),
    );
    if (others.length === 0) {
      await expectOkResponse(answer);
      return new Map([[file, textOf((await readBody(await answer)).path) ?? path]]);
    }
    const paths = new Map((await readJsonResponse<RestorationsReply>(answer)).restored);
    return new Map(
      files.flatMap((file) => {
        const path = paths.get(file.id ?? "");
        return path === undefined ? [] : [[file, path] as const];
      }),
    );
  }

  /** Deletes them for good. */
  drivePurgeFsEntries(spaceId: string, ids: readonly string[]): Promise<void> {
    const request = { param: { spaceId }, json: { ids } };
    return expectOkResponse(
      this.api.sendUntilAnswered((options) =>
        this.api.rpc.post("/spaces/:spaceId/fs/purge", request, options),
      ),
    );
  }

  /** By the old paths. Answers those of several that were not taken over. */
  driveCrossContainerOp(
    spaceId: string,
    operation: "move" | "copy",
    { moves, ...containers }: ContainerTransfer,
  ): Promise<Partial<TransfersReply>> {
    const [[sourcePath, targetPath] = [], ...others] = moves;
    const asked = others.length > 0 ? { moves } : { sourcePath, targetPath };
    const request = { param: { spaceId, operation }, json: { ...containers, ...asked } };
    const answer = this.api.sendUntilAnswered((options) =>
      this.api.rpc.post("/spaces/:spaceId/drive/ops/:operation", request, options),
    );
    return readJsonResponse<Partial<TransfersReply>>(answer);
  }

  /** Deletes an item of the trash for good. One that is gone already counts as deleted. */
  async driveDeletePermanently(spaceId: string, itemId: string): Promise<void> {
    const request = { param: { spaceId, itemId }, query: { permanent: "true" } };
    const response = await this.api.sendUntilAnswered((options) =>
      this.api.rpc.delete("/spaces/:spaceId/drive/:itemId", request, options),
    );
    if (response.status !== 404) await expectOkResponse(response);
  }

  /** Makes the file of a new skill. */
  driveBeginSkill(spaceId: string, skillId: string, name: string): Promise<SkillPlace> {
    const request = { param: { spaceId, skillId }, json: { name } };
    return readJsonResponse(
      this.api.sendUntilAnswered((options) =>
        this.api.rpc.post("/spaces/:spaceId/skills/:skillId/init", request, options),
      ),
    );
  }

  /** Whoever shows the folder lists it anew then. */
  driveIndexMount(
    spaceId: string,
    mountId: string,
    files: { path: string; isDir: boolean; size: number }[],
  ) {
    const request = { param: { spaceId, mountId }, json: { files } };
    return expectOkResponse(
      this.api.rpc.post("/spaces/:spaceId/drive/mounts/:mountId/index", request),
    );
  }

  async driveReadFile(
    spaceId: string,
    containerId: string,
    path: string,
    signal?: AbortSignal,
  ): Promise<Response> {
    return this.api.fetch(fsContentPath(spaceId, containerId, path), { signal });
  }

  /** The form holds "containerId", "path", "folder" and "file". Answers false when that folder is gone. */
  driveUpload(spaceId: string, form: FormData): Promise<boolean> {
    const path = `/spaces/${pathSegment(spaceId)}/drive/upload`;
    return hasArrived(
      this.api.sendUntilAnswered((options) =>
        this.api.fetch(path, { ...options, method: "POST", body: form }),
      ),
    );
  }

  /** The same for an empty folder. There may be one already. */
  driveUploadFolder(
    spaceId: string,
    place: { containerId: string; path: string; folder: string },
  ): Promise<boolean> {
    const request = { param: { spaceId }, json: { ...place, type: "dir" } };
    return hasArrived(
      this.api.sendUntilAnswered((options) =>
        this.api.rpc.post("/spaces/:spaceId/fs/create", request, options),
      ),
    );
  }

  driveRetryClone(spaceId: string, driveItemId: string) {
    const param = { spaceId, driveItemId };
    return expectOkResponse(
      this.api.rpc.post("/spaces/:spaceId/drive/retry-clone/:driveItemId", { param }),
    );
  }

  driveCloneToComputer(spaceId: string, itemId: string, computerId: string) {
    const request = { param: { spaceId, itemId }, json: { computerId } };
    return readJsonResponse<CloneResult>(
      this.api.rpc.post("/spaces/:spaceId/drive/:itemId/clone-to-computer", request),
      (status) => t`Clone failed (HTTP ${status})`,
    );
  }
}

async function refusalsIn(answer: Promise<Response>): Promise<Map<string, string>> {
  await expectOkResponse(answer);
  const { refused = [] } = (await readBody(await answer)) as Partial<RefusalsReply>;
  return new Map(refused);
}

/** Whether what was uploaded is in its place: the folder that it was meant for may be gone. */
async function hasArrived(answer: Promise<Response>): Promise<boolean> {
  const response = await answer;
  if (response.status === 404) return false;
  await expectOkResponse(response, () => t`Upload failed`);
  return true;
}
