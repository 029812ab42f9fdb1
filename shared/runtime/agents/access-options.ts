/*
 * Brings skills, apps, computers, browser profiles and models into one shape that a picker can
 * list. The functions only read what they are given and keep its order.
 */
import type { SqlRow } from "../../sync/engine.ts";
import type { AppRuntime } from "../app-runtime.ts";
import { computerIconName, computerTypeLabel } from "../computers/computer-kinds.ts";

/** Something that an agent can be given. */
export interface AccessOption {
  id: string;
  label: string;
  subtitle?: string | null;
  iconUrl?: string;
  iconName?: string;
  providerKey?: string;
}

/**
 * The flag is compared with the number 1, as the database holds it; a boolean `true` would be left
 * out.
 */
export function skillOptions(rows: readonly SqlRow[]): AccessOption[] {
  return rows
    .filter(({ enabled }) => enabled === 1)
    .map((row) => ({
      id: String(row.id),
      label: String(row.name),
      subtitle: row.description as string | null,
    }));
}

/**
 * Gives one option per installation, not per app: an app with two accounts yields two options with
 * the same label, told apart by the identity's name. The app's own subtitle stands in where there
 * is no identity name.
 */
export function appOptions({ rows }: AppRuntime["apps"]): AccessOption[] {
  return rows
    .filter(({ installed }) => installed)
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

export function computerOptions(settings: AppRuntime["computerSettings"]): AccessOption[] {
  return settings.displayComputers.map(({ id, label, type, platform }) => ({
    id,
    label: label ?? "",
    subtitle: computerTypeLabel(type, platform),
    iconName: computerIconName(type, platform),
  }));
}

/** Without the profiles of computers that are not shown. */
export function browserOptions(settings: AppRuntime["computerSettings"]): AccessOption[] {
  // A profile without a computer stays, with no subtitle. One whose computer is missing from the
  // map is dropped, as the empty list vanishes in `flatMap`.
  return settings.browserProfiles.flatMap(({ id, name, computer_id }) => {
    const computer = settings.computerMap.get(computer_id ?? "");
    return computer_id && !computer ? [] : [{ id, label: name, subtitle: computer?.label ?? null }];
  });
}

/**
 * The part up to the first colon goes first, since the second pattern matches only at the start:
 * "Maker: Gemini Pro" becomes "Gemini Pro", then "Pro".
 */
export function modelOptions(preferences: AppRuntime["modelPreferences"]): AccessOption[] {
  return preferences.modelOptions.map(({ id, name }) => ({
    id,
    label: name.replace(/^[^:]*:\s*/, "").replace(/^(OpenAI|Claude|Gemini|Anthropic)\s+/i, ""),
  }));
}
