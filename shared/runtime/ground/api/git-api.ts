import type { ChangedFile, ConflictSide, GitOperation } from "../../../types/changed-files.ts";
import { expectOkResponse, readJsonResponse } from "./responses.ts";
import type { RouteClient } from "./route-client.ts";

export interface GitPullResult {
  kind: string;
  output: string;
  /** Only when `kind` is "conflicts". */
  conflicts?: ChangedFile[];
}

export interface GitStatus {
  ahead: number;
  behind: number;
  /** What is under way, also when nothing is left to solve. */
  operation: GitOperation | null;
  files: ChangedFile[];
}

/** What ends a conflict: a version, or the file as it stands. */
export type Solution = ConflictSide | "file";

/** What the service does with the repositories of a space. No start needs it, so whoever does makes one. */
export class GitApi {
  constructor(private readonly rpc: RouteClient) {}

  gitConnect(spaceId: string, connection: object) {
    return readJsonResponse<Record<string, unknown>>(
      this.rpc.post("/spaces/:spaceId/git/connect", { param: { spaceId }, json: connection }),
    );
  }

  /** With `fetch` it asks the remote first. */
  gitStatus(
    spaceId: string,
    itemId: string,
    { fetch, signal }: { fetch?: boolean; signal?: AbortSignal } = {},
  ) {
    const request = { param: { spaceId, itemId }, query: { fetch: fetch ? 1 : undefined } };
    return readJsonResponse<GitStatus>(
      this.rpc.get("/spaces/:spaceId/git/:itemId/status", request, { signal }),
    );
  }

  async gitPull(spaceId: string, itemId: string): Promise<GitPullResult> {
    const { kind, output, conflicts } = await readJsonResponse<GitPullResult>(
      this.run(spaceId, itemId, "pull"),
    );
    return kind === "conflicts" ? { kind, output, conflicts: conflicts ?? [] } : { kind, output };
  }

  gitPush(spaceId: string, itemId: string) {
    return expectOkResponse(this.run(spaceId, itemId, "push"));
  }

  /** Without `files`, every changed file is committed. */
  gitCommit(spaceId: string, itemId: string, message: string, files?: string[]) {
    return expectOkResponse(this.run(spaceId, itemId, "commit", { message, files }));
  }

  /** Of every changed file. */
  gitCommitAndPush(spaceId: string, itemId: string, message: string) {
    return expectOkResponse(this.run(spaceId, itemId, "commit", { message, push: true }));
  }

  /** `stash` is the name of the one that keeps what was in no commit, if a rebase has left one. */
  gitAbortMerge(spaceId: string, itemId: string) {
    return readJsonResponse<{ stash: string | null }>(this.run(spaceId, itemId, "abort-merge"));
  }

  gitCommitMerge(spaceId: string, itemId: string) {
    return expectOkResponse(this.run(spaceId, itemId, "commit-merge"));
  }

  /** "edited" when a version would replace what somebody has made of the file, unless that is wanted. */
  async gitSolve(
    spaceId: string,
    itemId: string,
    solution: { path: string; solution: Solution; replacesEdits: boolean },
  ): Promise<"solved" | "edited"> {
    const answer = this.run(spaceId, itemId, "solve", solution);
    return (await readJsonResponse<{ kind: "solved" | "edited" }>(answer)).kind;
  }

  /** Null where that side has deleted the file. */
  async gitVersion(
    spaceId: string,
    itemId: string,
    path: string,
    side: ConflictSide,
  ): Promise<Blob | null> {
    const request = { param: { spaceId, itemId }, query: { path, side } };
    const response = await this.rpc.get("/spaces/:spaceId/git/:itemId/version", request);
    await expectOkResponse(response);
    return response.status === 204 ? null : response.blob();
  }

  /** With `newBranch`, what is checked out gets a branch of this name before. */
  gitSwitchBranch(spaceId: string, itemId: string, branch: string, newBranch?: string) {
    return expectOkResponse(this.run(spaceId, itemId, "switch", { branch, newBranch }));
  }

  private run(spaceId: string, itemId: string, command: string, json?: object): Promise<Response> {
    const param = { spaceId, itemId, command };
    return this.rpc.post("/spaces/:spaceId/git/:itemId/:command", { param, json });
  }
}
