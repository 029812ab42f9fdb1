/*
 * Picks four non-empty text ids and a whole, non-negative generation out of what a caller passes,
 * and builds a new identity from these alone, so other parameters are left behind. The first field
 * that fails throws an error that names it.
 */
import type { EngineTabIdentity } from "#shared/types/browser-engine.ts";

const names = ["browserTabId", "sessionId", "profileId", "operationId"] as const;

/** Checks who a caller means, who is outside the shell. Throws for an incomplete identity. */
export function requireIdentity(params: Partial<EngineTabIdentity>): EngineTabIdentity {
  const [browserTabId, sessionId, profileId, operationId] = names.map((name) =>
    requireText(params, name),
  ) as [string, string, string, string];
  const { navigationGeneration } = params;
  // Zero is valid, hence no truthiness check; 1.5 and the text "1" both fail.
  if (!Number.isInteger(navigationGeneration) || Number(navigationGeneration) < 0)
    throw new Error("navigationGeneration is required");
  return {
    browserTabId,
    sessionId,
    profileId,
    operationId,
    navigationGeneration: Number(navigationGeneration),
  };
}

export function requireText<Params extends object>(params: Params, name: keyof Params & string) {
  const value: unknown = params[name];
  if (typeof value !== "string" || !value) throw new Error(`${name} is required`);
  return value;
}
