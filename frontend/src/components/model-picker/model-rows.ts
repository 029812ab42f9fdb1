import type { ModelCatalogEntry } from "#shared/runtime/conversation/models/model-catalog.ts";
import { shortModelLabel } from "#shared/runtime/conversation/models/model-ids.ts";
import type { ModelPreferencesStore } from "#shared/runtime/conversation/models/model-preferences-store.ts";

/** A model as the picker shows it. Plain data, since the panel may lie in another page. */
export interface ModelRow {
  modelId: string;
  label: string;
  /** The full name. */
  title: string;
  description: string | null;
  contextWindow: number | null;
  effortOptions: string[] | null;
  effectiveEffort: string | null;
  costTierOptions: string[] | null;
  effectiveCostTier: string | null;
  recommended: boolean;
}

/** What is chosen together with a model. */
export interface ModelChoice {
  effort?: string;
  costTier?: string;
}

/** "select" closes the picker, "apply" leaves it open. */
export type ModelPanelAction = { type: "select" | "apply"; modelId: string } & ModelChoice;

/** What the picker shows. */
export interface ModelPickerState {
  rows: readonly ModelRow[];
  selectedModelId: string;
  pickerEffort?: string | null;
  pickerCostTier?: string | null;
  /** Without it there is no search field. */
  searchPlaceholder?: string | null;
  width?: number;
}

export const modelPanelWidth = 280;

export function buildModelMenuRows(
  entries: readonly ModelCatalogEntry[],
  preferences: Pick<ModelPreferencesStore, "effortFor" | "costTierFor">,
): ModelRow[] {
  return entries.map((entry) => ({
    modelId: entry.id,
    label: shortModelLabel(entry),
    title: entry.name,
    description: entry.description ?? null,
    contextWindow: entry.contextWindow ?? null,
    effortOptions: entry.effortOptions?.length ? entry.effortOptions : null,
    effectiveEffort: preferences.effortFor(entry.id),
    costTierOptions: entry.costTierOptions?.length ? entry.costTierOptions : null,
    effectiveCostTier: preferences.costTierFor(entry.id),
    recommended: entry.recommended === true,
  }));
}

/** Another model keeps the effort and the cost tier of the current one, where it offers them. */
export function choiceForRow(
  row: ModelRow,
  pickerEffort?: string | null,
  pickerCostTier?: string | null,
): ModelChoice {
  const carried = (options: string[] | null, current: typeof pickerEffort, own: string | null) =>
    options && (current && options.includes(current) ? current : own);
  const effort = carried(row.effortOptions, pickerEffort, row.effectiveEffort);
  const costTier = carried(row.costTierOptions, pickerCostTier, row.effectiveCostTier);
  return { ...(effort && { effort }), ...(costTier && { costTier }) };
}

export function hasSettings({ effortOptions, costTierOptions }: ModelRow): boolean {
  return Boolean(effortOptions || costTierOptions);
}
