import { watchSignals } from "./watch-signals.ts";

/** What web pages run to tell how much they are in use. */
export function buildSignalsScript(platform: string): string {
  // Build tools wrap inner functions in a helper that keeps their names.
  return `(() => { const __name = (named) => named; (${watchSignals})(${platform === "desktop"}) })()`;
}
