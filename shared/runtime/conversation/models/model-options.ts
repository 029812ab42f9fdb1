import { computed } from "mobx";
import { foldLetters } from "../../../fold-letters.ts";
import { compareTexts } from "../../../locale/lists.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { autoModelEntry, type ModelCatalogEntry } from "./model-catalog.ts";
import { AUTO_MODEL_ID, isAutoModelId, shortModelLabel } from "./model-ids.ts";
import {
  isRecommendedModel,
  recommendationRank,
  recommendationText,
} from "./model-recommendations.ts";

const optionsByRuntime = new WeakMap<AppRuntime, ModelOptions>();

/** All pickers of a page share these, which come with the first of them. */
export function modelOptions(runtime: AppRuntime): ModelOptions {
  const options = optionsByRuntime.get(runtime) ?? new ModelOptions(runtime);
  optionsByRuntime.set(runtime, options);
  return options;
}

export class ModelOptions {
  constructor(private readonly runtime: AppRuntime) {}

  @computed get all(): ModelCatalogEntry[] {
    return pickerOptions(this.runtime.modelPreferences.models);
  }

  /** The models that the search has found. */
  @computed get found(): ModelCatalogEntry[] {
    const query = foldLetters(this.runtime.modelPreferences.searchInput.text.trim());
    return query ? this.all.filter((entry) => matchesModelSearch(entry, query)) : this.all;
  }
}

/** The rows of the picker: the automatic choice, then one model for each label, the best first. */
function pickerOptions(models: readonly ModelCatalogEntry[]): ModelCatalogEntry[] {
  const auto = autoModelEntry(models.find(({ id }) => id === AUTO_MODEL_ID));
  const entries = [auto, ...models.filter(({ id }) => !isAutoModelId(id))];
  return distinct(entries)
    .map((entry) => ({ entry, rank: sortRank(entry.id) }))
    .sort((a, b) => a.rank - b.rank || compareTexts(a.entry.name, b.entry.name))
    .map(({ entry }) => ({ ...entry, recommended: isRecommendedModel(entry.id) }));
}

/** `query` is folded. */
function matchesModelSearch(entry: ModelCatalogEntry, query: string): boolean {
  const { name, id, provider, subtitle, description } = entry;
  const texts = [name, id, provider, subtitle, description, recommendationText(id)];
  return texts.some((text) => foldLetters(text ?? "").includes(query));
}

/** Of models that would read alike the one with the better rank stays, else the first. */
function distinct(entries: ModelCatalogEntry[]): ModelCatalogEntry[] {
  const seenIds = new Set<string>();
  const byLabel = new Map<string, ModelCatalogEntry>();
  for (const entry of entries) {
    if (seenIds.has(entry.id)) continue;
    seenIds.add(entry.id);
    const label = shortModelLabel(entry).toLowerCase();
    const kept = byLabel.get(label);
    const isBetter = !kept || recommendationRank(entry.id) < recommendationRank(kept.id);
    if (isBetter) byLabel.set(label, entry);
  }
  return [...byLabel.values()];
}

/** Models of which we have nothing to say come last. */
function sortRank(id: string): number {
  const isUnknown = !isRecommendedModel(id) && recommendationText(id) === null;
  return recommendationRank(id) + (isUnknown ? 1 : 0);
}
