/*
 * Works out the height in pixels that the password proposals need.
 */
import type { Proposals } from "#shared/runtime/browser/passwords/proposals.ts";

export const proposalHeight = 44;
export const proposalsPadding = 4;
const mostSeen = 6;

/** The opener makes exactly as much room. */
export function proposalsHeight({ matches, suggestedPassword }: Proposals): number {
  // Three logins and a suggestion give 4 * 44 + 8 + 2 = 186; ten logins stop at six rows, 274. The
  // last 2 are the list's borders.
  const count = matches.length + (suggestedPassword ? 1 : 0);
  return Math.min(count, mostSeen) * proposalHeight + 2 * proposalsPadding + 2;
}
