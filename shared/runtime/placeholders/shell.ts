/*
 * Accepts a name and an error reset for creating a space, and keeps neither.
 */
import { EmptyModule } from "../runtime-module.ts";

export class ShellPlaceholder extends EmptyModule {
  setCreateSpaceName(_name: string) {}

  clearCreateSpaceError() {}
}
