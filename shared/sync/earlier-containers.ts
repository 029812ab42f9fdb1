import { deterministicUuid } from "./deterministic-uuid.ts";

/** Containers once had any name, as links and agents still call "Files" by "main". Answers what took the place of one. */
export function idOfEarlierName(spaceId: string, name: string): string {
  return deterministicUuid(spaceId, `container ${name}`);
}
