import { EmptyModule } from "../runtime-module.ts";

export class ComputerPlaceholder extends EmptyModule {
  readonly deviceComputerId: string | null = null;
}
