import { EmptyModule } from "../runtime-module.ts";

export class UpdatesPlaceholder extends EmptyModule {
  readonly phase: string = "idle";
}
