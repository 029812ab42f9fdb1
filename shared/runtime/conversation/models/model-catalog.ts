import { msg } from "@lingui/core/macro";
import { translate } from "../../../locale/i18n.ts";
import {
  AUTO_MODEL_ID,
  AUTO_MODEL_PROVIDER,
  FEATURED_MODEL_IDS,
  type ModelDisplayInfo,
  modelDisplayInfo,
} from "./model-ids.ts";

export interface ModelCatalogEntry extends ModelDisplayInfo {
  description?: string;
  /** In tokens. */
  contextWindow?: number | null;
  /** The reasoning efforts that the model accepts; never empty. */
  effortOptions?: string[];
  defaultEffort?: string;
  /** Never empty. */
  costTierOptions?: string[];
  defaultCostTier?: string;
  /** Set on the rows of the picker only. */
  recommended?: boolean;
}

/** A model as the service lists it. */
export interface ServiceModel extends Omit<ModelCatalogEntry, "name" | "subtitle"> {
  name?: string;
  displayName?: string;
  subtitle?: string;
}

/** Offered while nothing better is known. */
export const fallbackModels: readonly ModelCatalogEntry[] =
  FEATURED_MODEL_IDS.map(modelDisplayInfo);

/** The automatic choice as it is shown: in our own words, and without cost tiers. */
export function autoModelEntry(listed?: ModelCatalogEntry): ModelCatalogEntry {
  const { costTierOptions: _options, defaultCostTier: _default, ...kept } = { ...listed };
  return {
    id: AUTO_MODEL_ID,
    provider: AUTO_MODEL_PROVIDER,
    ...kept,
    name: translate(msg`Auto`),
    subtitle: translate(msg`Muse 1.3 Contributor`),
  };
}

export function entryFromService(model: ServiceModel): ModelCatalogEntry {
  const { id, effortOptions, defaultEffort, costTierOptions, defaultCostTier } = model;
  const entry: ModelCatalogEntry = {
    id,
    name: model.name || model.displayName || id,
    provider: model.provider,
    subtitle: model.subtitle || id,
    ...pickOptionalModelFields(model),
  };
  if (Array.isArray(effortOptions) && effortOptions.length > 0) {
    entry.effortOptions = effortOptions;
    if (typeof defaultEffort === "string") entry.defaultEffort = defaultEffort;
  }
  if (Array.isArray(costTierOptions) && costTierOptions.length > 0) {
    entry.costTierOptions = costTierOptions;
    if (typeof defaultCostTier === "string") entry.defaultCostTier = defaultCostTier;
  }
  return entry;
}

type OptionalModelFields = Pick<ModelCatalogEntry, "description" | "contextWindow">;

export function pickOptionalModelFields({
  description,
  contextWindow,
}: OptionalModelFields): OptionalModelFields {
  return {
    ...(typeof description === "string" && { description }),
    ...((typeof contextWindow === "number" || contextWindow === null) && { contextWindow }),
  };
}

/** The usable entries of a list that was read back from storage. */
export function entriesFromCache(stored: unknown): ModelCatalogEntry[] {
  if (!Array.isArray(stored)) return [];
  const texts = ["id", "name", "provider", "subtitle"];
  return stored.filter((entry) => texts.every((name) => typeof entry?.[name] === "string"));
}
