import { t } from "@lingui/core/macro";
import { action, observable, observableRef } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";
import type { SkillsList } from "./skills-list.ts";

export type CustomizeSection = "connections" | "apps" | "skills";

/** "Customize", a page in place of the panes, of which one section shows. */
export class CustomizeStore implements RuntimeModule {
  /** The sections that the user switches between; only links and apps lead to "apps". */
  static readonly tabs: readonly CustomizeSection[] = ["connections", "skills"];
  private static readonly storageKey = "tovane:customize-section";

  @observable accessor isOpen = false;
  @observable accessor activeSection: CustomizeSection;
  /** Null until its section is first shown. */
  @observableRef accessor skills: SkillsList | null = null;

  constructor(private readonly runtime: AppRuntime) {
    const stored = runtime.storage.get(CustomizeStore.storageKey);
    this.activeSection = CustomizeStore.tabs.find((section) => section === stored) ?? "connections";
  }

  init() {}

  @action open(section?: CustomizeSection) {
    const title = t`Sign in to see extensions`;
    const subtitle = t`Browse and add apps and skills after you sign in.`;
    if (!this.runtime.session.requireAuth({ title, subtitle })) return;
    this.runtime.settings.close();
    if (section) this.setSection(section);
    this.isOpen = true;
  }

  /**
   * Asks first when that ends what is typed for an account; `next` follows once it is closed. Closed
   * already, it ends nothing: the first steps of a new user connect accounts too.
   */
  @action close(next: () => void = () => {}) {
    if (!this.isOpen) return next();
    const { apps, connections } = this.runtime;
    connections.leaveForm(() => {
      this.isOpen = false;
      apps.closeDetail();
      connections.closeDetail();
      connections.close();
      next();
    });
  }

  /** The code of the list comes with its view. */
  @action openSkills(List: typeof SkillsList) {
    this.skills ??= new List(this.runtime);
  }

  @action setSection(section: CustomizeSection) {
    this.activeSection = section;
    this.runtime.storage.set(CustomizeStore.storageKey, section);
  }

  /** From "apps", which is none of them, both ways lead to the first. */
  cycleSection(step: 1 | -1) {
    const { tabs } = CustomizeStore;
    const index = tabs.indexOf(this.activeSection);
    const next = tabs[(index + step + tabs.length) % tabs.length];
    if (next) this.setSection(next);
  }
}
