import { action, observable } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";
import type { SettingsNavigation } from "./settings-navigation.ts";

/** Whether the settings stand in place of the panes. All else of them comes with their page. */
export class SettingsStore implements RuntimeModule {
  @observable accessor isOpen = false;
  /** The section that was asked for, until the page stands there. */
  @observable accessor openSectionId: string | null = null;
  /** What was typed while the page was on its way; its search begins with that. */
  firstSearch = "";
  /** Made by the page. */
  navigation: SettingsNavigation | null = null;

  constructor(private readonly runtime: AppRuntime) {}

  init() {}

  @action open(sectionId?: string) {
    this.runtime.customize.close(() => {
      this.navigation?.reset();
      this.openSectionId = sectionId ?? null;
      this.isOpen = true;
    });
  }

  /** The page stands there. */
  @action forgetSection() {
    this.openSectionId = null;
  }

  @action close() {
    this.isOpen = false;
    this.openSectionId = null;
    this.firstSearch = "";
    this.navigation = null;
  }
}
