/*
 * Forwards the client's ad-block calls to the shell's engine, which fetches lists and resources
 * for it and takes the bytes it sends as its rules.
 */
import type { AdblockSettings } from "#shared/types/browser-engine.ts";
import { rulesArtifactIdOf } from "../browser/adblock-rules-file.ts";
import type { Shell } from "../shell.ts";

/** The client compiles the filter lists; here they reach the engine, which goes by them. */
export function registerAdblockRoutes({ calls, browser }: Shell) {
  calls.handle<string[]>("adblock:fetchLists", (_, urls = []) =>
    browser.engine.adblock.fetchFilterLists(urls),
  );
  calls.handle("adblock:fetchResources", () => browser.engine.adblock.fetchResources());
  calls.handle("adblock:rulesArtifactId", () => browser.engine.adblock.getRulesArtifactId());
  // The id is derived from the bytes, and the engine and the client get the same one. A call
  // without bytes counts as an empty array and is still passed on.
  calls.handle<Uint8Array>("adblock:updateEngine", async (_, bytes = new Uint8Array()) => {
    const rulesArtifactId = rulesArtifactIdOf(bytes);
    await browser.engine.adblock.updateSerializedRules(bytes, rulesArtifactId);
    return { rulesArtifactId };
  });
  calls.handle<AdblockSettings>("adblock:updateSettings", (_, settings) => {
    if (!settings?.partition) throw new Error("Ad-block settings need a partition");
    browser.engine.adblock.updateSettings(settings);
  });
}
