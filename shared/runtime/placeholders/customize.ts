/*
 * Holds whether the customize surface is open and at which section.
 */
import { action, observable } from "mobx";
import type { AppRuntime } from "../app-runtime.ts";
import { EmptyModule } from "../runtime-module.ts";

export type CustomizeSection = "connections" | "apps" | "skills";

export class CustomizePlaceholder extends EmptyModule {
  @observable accessor isOpen = false;
  @observable accessor section: CustomizeSection = "connections";

  constructor(private readonly runtime: AppRuntime) {
    super();
  }

  @action open(section: CustomizeSection = "connections") {
    // When this check fails, settings stay as they are and the section is kept.
    if (!this.runtime.session.requireAuth()) return;
    // Closes settings first, so that the two surfaces don't show together.
    this.runtime.settings.close();
    this.section = section;
    this.isOpen = true;
  }

  @action override close() {
    this.isOpen = false;
  }
}
