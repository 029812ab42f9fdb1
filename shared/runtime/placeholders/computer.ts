import { EmptyModule } from "../runtime-module.ts";

export class ComputerPlaceholder extends EmptyModule {
  readonly deviceComputerId: string | null = null;
  readonly hasMachineToken: boolean = false;
  readonly hasSignedOutLinkedComputer: boolean = false;
  readonly currentDeviceComputer: { label: string | null } | null = null;
  readonly computerSpaces: { id: string; name: string }[] = [];

  async registerDevice(_spaceId: string): Promise<void> {}
}
