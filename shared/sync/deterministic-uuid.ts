import { fnv1a } from "../fnv1a.ts";
import { hexOf } from "../hex.ts";

const seeds = [2_166_136_261, 2_654_435_769, 2_246_822_507, 3_266_489_909];
const mainThreadNamespace = "6f1d3b2a-9c4e-5d8f-a1b2-c3d4e5f60718";

/**
 * An id that depends only on two texts, so that every device gives the same row the same id. It has
 * the form of a version 5 UUID, and is none.
 */
export function deterministicUuid(a: string, b: string): string {
  const text = `${a}:${b}`;
  const digits = seeds.map((seed) => fnv1a(text, seed).toString(16).padStart(8, "0")).join("");
  return asVersion5(digits);
}

/** A true version 5 UUID, the same on each device of the user. */
export async function agentMainThreadId(
  spaceId: string,
  userId: string,
  agentId: string,
): Promise<string> {
  return uuidOfSha1(await crypto.subtle.digest("SHA-1", mainThreadName(spaceId, userId, agentId)));
}

/** What is hashed for the id of a main thread. */
export function mainThreadName(spaceId: string, userId: string, agentId: string) {
  const namespace =
    mainThreadNamespace.match(/\w\w/g)?.map((pair) => Number.parseInt(pair, 16)) ?? [];
  const name = new TextEncoder().encode(`agent-main|${spaceId}|${userId}|${agentId}`);
  return new Uint8Array([...namespace, ...name]);
}

export function uuidOfSha1(hash: ArrayBuffer | Uint8Array): string {
  return asVersion5(hexOf(hash).slice(0, 32));
}

function asVersion5(digits: string): string {
  const variant = ((Number.parseInt(digits.slice(16, 18), 16) & 63) | 128).toString(16);
  return [
    digits.slice(0, 8),
    digits.slice(8, 12),
    `5${digits.slice(13, 16)}`,
    variant + digits.slice(18, 20),
    digits.slice(20),
  ].join("-");
}
