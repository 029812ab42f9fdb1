import { FiltersEngine } from "@ghostery/adblocker";

/** Lists of this size keep a processor busy for a second. */
self.onmessage = ({ data: texts }: MessageEvent<string[]>) => {
  const rules = FiltersEngine.parse(texts.join("\n"), { loadCosmeticFilters: false });
  self.postMessage(rules.serialize());
};
