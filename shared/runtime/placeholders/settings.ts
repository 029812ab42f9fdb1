/*
 * Holds whether settings are open and which section is chosen, as observable state.
 */
import { action, observable } from "mobx";
import type { AppRuntime } from "../app-runtime.ts";
import { EmptyModule } from "../runtime-module.ts";

export class SettingsPlaceholder extends EmptyModule {
  @observable accessor isOpen = false;
  @observable accessor openSectionId: string | null = null;

  constructor(private readonly runtime: AppRuntime) {
    super();
  }

  @action open(sectionId?: string) {
    this.runtime.customize.close(() => {
      this.openSectionId = sectionId ?? null;
      this.isOpen = true;
    });
  }

  @action override close() {
    this.isOpen = false;
    // Reset in the same action as `isOpen`, so observers never see settings closed with a section
    // still chosen.
    this.openSectionId = null;
  }
}
