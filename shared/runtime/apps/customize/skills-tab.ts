import { t } from "@lingui/core/macro";
import { action, observableRef } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import type { TabIcon } from "../../ground/icons/tab-icon.ts";
import type { TabBase } from "../../workspace/tabs/open-tab.ts";
import type { SkillsList } from "./skills-list.ts";

/** The skills of the space in a tab. */
export class SkillsTab implements TabBase<"skills"> {
  readonly type = "skills";
  readonly config = { type: "skills" } as const;
  readonly tabIcon: TabIcon = { kind: "static", icon: "skills" };
  /** Null until the tab is first shown. */
  @observableRef accessor skills: SkillsList | null = null;

  constructor(
    readonly id: string,
    private readonly runtime: AppRuntime,
  ) {}

  dispose() {
    this.skills?.close();
  }

  get title(): string {
    return t`Skills`;
  }

  get displayTitle(): string {
    return this.title;
  }

  get tabSubtitle(): string {
    return this.title;
  }

  /** The code of the list comes with its view. */
  @action open(List: typeof SkillsList) {
    this.skills ??= new List(this.runtime);
  }
}
