/*
 * Sends git actions on a space to the service as single HTTP requests. Most of them go through one
 * private helper that fills a command into a shared route, so they differ only in command and
 * body. Connect, status and pull hand back parsed JSON, while the others pass the answer to
 * `expectOkResponse` and read no data from it themselves.
 */
import type { ChangedFile } from "../git/changed-files.ts";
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
  files: ChangedFile[];
}

/** What the service does with the repositories of a space. No start needs it, so whoever does makes one. */
export class GitApi {
  constructor(private readonly rpc: RouteClient) {}

  gitConnect(spaceId: string, connection: object) {
    // Connecting names no item, so it has a route of its own and doesn't pass through `run`.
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
    // Leaving `fetch` out and passing false make the same request: both become undefined, and
    // neither gives a 0.
    const request = { param: { spaceId, itemId }, query: { fetch: fetch ? 1 : undefined } };
    return readJsonResponse<GitStatus>(
      this.rpc.get("/spaces/:spaceId/git/:itemId/status", request, { signal }),
    );
  }

  async gitPull(spaceId: string, itemId: string): Promise<GitPullResult> {
    const { kind, output, conflicts } = await readJsonResponse<GitPullResult>(
      this.run(spaceId, itemId, "pull"),
    );
    // Rebuilt so that callers can rely on `kind`: with "conflicts" there is a list, if need be an
    // empty one, and with another kind a list in the answer is dropped.
    return kind === "conflicts" ? { kind, output, conflicts: conflicts ?? [] } : { kind, output };
  }

  gitPush(spaceId: string, itemId: string) {
    return expectOkResponse(this.run(spaceId, itemId, "push"));
  }

  /** Without `files`, every changed file is committed. */
  gitCommit(spaceId: string, itemId: string, message: string, files?: string[]) {
    // An empty `files` is passed on as an empty list, which is not the same request as leaving it
    // out.
    return expectOkResponse(this.run(spaceId, itemId, "commit", { message, files }));
  }

  /** Of every changed file. */
  gitCommitAndPush(spaceId: string, itemId: string, message: string) {
    // The same command as in `gitCommit`, with `push` in the body, so that both steps are one
    // request.
    return expectOkResponse(this.run(spaceId, itemId, "commit", { message, push: true }));
  }

  gitAbortMerge(spaceId: string, itemId: string) {
    return expectOkResponse(this.run(spaceId, itemId, "abort-merge"));
  }

  gitCommitMerge(spaceId: string, itemId: string) {
    return expectOkResponse(this.run(spaceId, itemId, "commit-merge"));
  }

  gitSwitchBranch(spaceId: string, itemId: string, branch: string) {
    return expectOkResponse(this.run(spaceId, itemId, "switch", { branch }));
  }

  private run(spaceId: string, itemId: string, command: string, json?: object): Promise<Response> {
    // The command becomes part of the path. `json` stays undefined for commands that need no body,
    // such as pull.
    const param = { spaceId, itemId, command };
    return this.rpc.post("/spaces/:spaceId/git/:itemId/:command", { param, json });
  }
}
