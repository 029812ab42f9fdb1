import type { AnalyticsClient, AnalyticsProperties } from "../../types/analytics.ts";

/** For `catch`, at a step whose failure must not keep the next one from running. */
export function logFailure(what: string): (error: unknown) => undefined {
  return (error) => void console.error(`[session] ${what} failed:`, error);
}

/** Starts a clock. What it answers reports a step of the start with the time since. */
export function bootStopwatch(analytics: AnalyticsClient) {
  const startedAt = performance.now();
  return (step: string, details?: AnalyticsProperties) => {
    const durationMs = performance.now() - startedAt;
    analytics.capture(`boot_perf:mobile.boot.${step}`, { durationMs, ...details });
  };
}
