/*
 * Brings skills, installed apps, computers, browser profiles and models into one shape, so that a
 * page can offer them alike. Each list is computed from the stores of the runtime, so whoever
 * observes it follows them, and nothing is kept here.
 */
import { computed } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import { catalogOf } from "../../apps/catalog/app-catalog.ts";
import { computerIconName, computerTypeLabel } from "../../computers/computer-kinds.ts";
import { modelOptions } from "../models/model-options.ts";

/** Something that an agent can be given. */
export interface AccessOption {
  /**
   * What an agent's lists hold. For an app it names the installation, not the app.
   */
  id: string;
  label: string;
  subtitle?: string | null;
  iconUrl?: string;
  iconName?: string;
  providerKey?: string;
}

/** The lists from which the access of an agent is picked. They come with the page that offers them. */
export class AccessOptions {
  constructor(private readonly runtime: AppRuntime) {}

  /**
   * The rows carry `enabled` as a number, so it is compared with 1; skills that are switched off
   * are not offered.
   */
  @computed get skills(): AccessOption[] {
    return this.runtime.agents.skillRows
      .filter(({ enabled }) => enabled === 1)
      .map((row) => ({
        id: String(row.id),
        label: String(row.name),
        subtitle: row.description as string | null,
      }));
  }

  /**
   * One option for each installation: an app installed twice comes twice, told apart by the
   * display name of its identity if there is one.
   */
  @computed get apps(): AccessOption[] {
    return catalogOf(this.runtime)
      .rows.filter(({ installed }) => installed)
      .flatMap(({ installations, title, subtitle, iconUrl, source }) =>
        installations.map(({ id, identity }) => ({
          id,
          label: title,
          subtitle: identity?.displayName ?? subtitle,
          iconUrl,
          providerKey: source?.type === "system" ? source.key : undefined,
        })),
      );
  }

  @computed get computers(): AccessOption[] {
    return this.runtime.computerSettings.displayComputers.map(({ id, label, type, platform }) => ({
      id,
      label: label ?? "",
      subtitle: computerTypeLabel(type, platform),
      iconName: computerIconName(type, platform),
    }));
  }

  /** Without the profiles of computers that are not shown. */
  @computed get browsers(): AccessOption[] {
    const { browserProfiles, computerMap } = this.runtime.computerSettings;
    return browserProfiles.flatMap(({ id, name, computer_id }) => {
      const computer = computerMap.get(computer_id ?? "");
      // A profile that names no computer stays, with a null subtitle. The empty array makes
      // `flatMap` drop the others.
      return computer_id && !computer
        ? []
        : [{ id, label: name, subtitle: computer?.label ?? null }];
    });
  }

  @computed get models(): AccessOption[] {
    // Cuts up to the first colon, then one leading name of the list: "Maker: Claude One: Fast"
    // becomes "One: Fast".
    return modelOptions(this.runtime).all.map(({ id, name }) => ({
      id,
      label: name.replace(/^[^:]*:\s*/, "").replace(/^(OpenAI|Claude|Gemini|Anthropic)\s+/i, ""),
    }));
  }
}
