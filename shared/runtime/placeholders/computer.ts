/*
 * Calls methods on computers through the service, and otherwise describes a device that is not
 * registered as one: its id, label and files are null, and the token, status and registration
 * methods do nothing. `deviceRpc` uses whichever space is current at the time of the call.
 */
import type { SpaceSummary } from "../../types/accounts.ts";
import { readJsonResponse } from "../api/responses.ts";
import type { AppRuntime } from "../app-runtime.ts";
import type { DeviceFiles } from "../fs/device-files.ts";
import { EmptyModule } from "../runtime-module.ts";

export class ComputerPlaceholder extends EmptyModule {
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
    // Rejects before anything is sent, because the route can't be filled in without a space id.
    if (!spaceId) throw new Error("Cannot call computer without an active space");
    // The limit travels in the request body, 30,000 ms unless the caller gives another; no timer
    // runs here.
    const request = { param: { spaceId, computerId }, json: { method, params, timeoutMs } };
    const answer = api.rpc.post("/spaces/:spaceId/computers/:computerId/rpc", request);
    // The answer wraps the method's value in `result`. `Result` is the caller's claim about its
    // shape and isn't checked here.
    return (await readJsonResponse<{ result: Result }>(answer)).result;
  }

  async loadComputerIdentity(): Promise<void> {}

  syncComputerSpaces(_spaces: SpaceSummary[]) {}

  configureComputerAuth() {}

  async switchToMachineToken(): Promise<void> {}

  async revokeMachineToken(): Promise<void> {}

  setStatus(_status: "connected" | "connecting" | "disconnected" | "failed") {}

  async registerDevice(_spaceId: string): Promise<void> {}
}
