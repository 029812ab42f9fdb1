import { EmptyModule } from "../runtime-module.ts";

export class TerminalPlaceholder extends EmptyModule {
  readonly activeTerminal: { id: string } | null = null;
}
