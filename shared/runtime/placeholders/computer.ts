import type { SpaceSummary } from "../../types/accounts.ts";
import { EmptyModule } from "../runtime-module.ts";

export class ComputerPlaceholder extends EmptyModule {
  readonly deviceComputerId: string | null = null;
  readonly hasMachineToken: boolean = false;
  readonly hasSignedOutLinkedComputer: boolean = false;
  readonly currentDeviceComputer: { label: string | null } | null = null;
  readonly computerSpaces: { id: string; name: string }[] = [];

  async loadComputerIdentity(): Promise<void> {}

  syncComputerSpaces(_spaces: SpaceSummary[]) {}

  configureComputerAuth() {}

  async switchToMachineToken(): Promise<void> {}

  async revokeMachineToken(): Promise<void> {}

  setStatus(_status: "connected" | "connecting" | "disconnected" | "failed") {}

  async registerDevice(_spaceId: string): Promise<void> {}
}
