import { FiltersEngine } from "@ghostery/adblocker";

/** The lists, and what may take the place of refused scripts. */
export type CompiledLists = [texts: string[], resources: string | null];

/** Lists of this size keep a processor busy for a second. */
self.onmessage = ({ data: [texts, resources] }: MessageEvent<CompiledLists>) => {
  const rules = FiltersEngine.parse(texts.join("\n"), { loadCosmeticFilters: false });
  if (resources) rules.updateResources(resources, String(resources.length));
  self.postMessage(rules.serialize());
};
