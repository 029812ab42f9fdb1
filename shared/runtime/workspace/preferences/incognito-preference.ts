/*
 * Gives the incognito flag of the user preferences a module of its own without holding state:
 * reading and writing both pass straight through.
 */
import type { AppRuntime } from "../../app-runtime.ts";
import { EmptyModule } from "../../ground/stores/runtime-module.ts";

/** Whether the next new thread starts incognito. */
export class IncognitoPreference extends EmptyModule {
  constructor(private readonly runtime: AppRuntime) {
    super();
  }

  get enabled(): boolean {
    return this.runtime.userPreferences.incognito;
  }

  setEnabled(enabled: boolean) {
    this.runtime.userPreferences.setIncognito(enabled);
  }
}
