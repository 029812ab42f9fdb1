/*
 * Reports no title for the app window: the field stays null.
 */
import { EmptyModule } from "../runtime-module.ts";

export class WindowsPlaceholder extends EmptyModule {
  readonly appWindowTitle: string | null = null;
}
