import type { AnalyticsSdk } from "#shared/types/analytics.ts";

/** A page may stay open for weeks. */
const keptCalls = 500;

/** The newest calls, oldest first. Nothing leaves the page. */
export const calls: [name: string, ...args: unknown[]][] = [];

function noting(name: string) {
  return (...args: unknown[]) => {
    if (calls.push([name, ...args]) > keptCalls) calls.shift();
  };
}

export const start: AnalyticsSdk["start"] = (token, settings) => {
  noting("start")(token, settings);
  return {
    identify: noting("identify"),
    capture: noting("capture"),
    captureException: noting("captureException"),
    reset: noting("reset"),
  };
};
