/*
 * Answers as preferences that are loaded but have no row, and ignores a chosen theme mode.
 */
import type { ThemeMode } from "../../theme/theme-mode.ts";
import { EmptyModule } from "../runtime-module.ts";

export class UserPreferencesPlaceholder extends EmptyModule {
  readonly loaded: boolean = true;
  readonly row: { theme_mode: string | null } | null = null;

  setThemeMode(_mode: ThemeMode) {}
}
