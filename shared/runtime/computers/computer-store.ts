import { recordOf } from "../../json.ts";
import type { SpaceSummary } from "../../types/accounts.ts";
import { readJsonResponse } from "../api/responses.ts";
import type { AppRuntime } from "../app-runtime.ts";
import type { DeviceFiles } from "../fs/device-files.ts";
import { EmptyModule } from "../runtime-module.ts";

/** What a command has written and how it has ended. */
export interface ExecResult {
  stdout: string;
  /** Also says when the computer has cut one of the two. */
  stderr: string;
  exitCode: number;
}

export interface ExecOptions {
  cwd?: string;
  /** In milliseconds. The computer then ends the command. */
  timeout?: number;
  env?: Record<string, string>;
}

/** The one door to the computers of the open space. This device is none of them yet. */
export class ComputerStore extends EmptyModule {
  readonly deviceComputerId: string | null = null;
  readonly hasMachineToken: boolean = false;
  readonly hasSignedOutLinkedComputer: boolean = false;
  readonly currentDeviceComputer: { label: string | null } | null = null;
  /** Null where no daemon reaches the files of this device. */
  readonly fs: DeviceFiles | null = null;
  readonly computerSpaces: { id: string; name: string }[] = [];

  constructor(private readonly runtime: AppRuntime) {
    super();
  }

  /** Has the service call a method on a computer of the open space. */
  async deviceRpc<Result>(computerId: string, method: string, params: object, timeoutMs = 30_000) {
    const { api, space } = this.runtime;
    const spaceId = space.currentSpaceId;
    if (!spaceId) throw new Error("Cannot call computer without an active space");
    const request = { param: { spaceId, computerId }, json: { method, params, timeoutMs } };
    const answer = api.rpc.post("/spaces/:spaceId/computers/:computerId/rpc", request);
    return (await readJsonResponse<{ result: Result }>(answer)).result;
  }

  /** Runs a command in the computer's shell. Fails only when it could not run to its end. */
  async exec(computerId: string, cmd: string, options: ExecOptions = {}): Promise<ExecResult> {
    const params = { cmd, ...options };
    const answer = await this.deviceRpc(computerId, "process.exec", params, options.timeout);
    const { stdout, stderr, exitCode } = recordOf(answer);
    if (typeof stdout !== "string" || typeof stderr !== "string" || typeof exitCode !== "number") {
      throw new Error("Computer exec returned an invalid response");
    }
    return { stdout, stderr, exitCode };
  }

  async loadComputerIdentity(): Promise<void> {}

  syncComputerSpaces(_spaces: SpaceSummary[]) {}

  configureComputerAuth() {}

  async switchToMachineToken(): Promise<void> {}

  async revokeMachineToken(): Promise<void> {}

  setStatus(_status: "connected" | "connecting" | "disconnected" | "failed") {}

  async registerDevice(_spaceId: string): Promise<void> {}
}

export function isTruncatedExecOutput({ stderr }: ExecResult): boolean {
  return /truncated after \d+ bytes/.test(stderr);
}
