/**
 * What storage keeps of an entry: a head, a colon, and its JSON. The head begins with the time at which it
 * was written, so the newer of two states is known without reading them. Without JSON the entry has been
 * removed.
 */
export type UnsentState = string;

/** @param basis the id of the state that its writer had before it. */
export function unsentState(writtenAt: number, json: string, basis?: string): UnsentState {
  if (basis === undefined) return `${writtenAt}:${json}`;
  // Two windows may write in the same millisecond.
  const mark = Math.random().toString(36).slice(2, 8);
  return `${writtenAt}-${mark} ${basis}:${json}`;
}

export function writtenAtOf(state: UnsentState | null | undefined): number {
  return state ? Number.parseInt(state, 10) : 0;
}

export function jsonOf(state: UnsentState | null | undefined): string {
  return state ? state.slice(state.indexOf(":") + 1) : "";
}

/** The id of a state, which is empty where there is none, and of the one that it was made from. */
export function originOf(state: UnsentState | null | undefined): { id: string; basis?: string } {
  const [id = "", basis] = state ? state.slice(0, state.indexOf(":")).split(" ") : [];
  return { id, basis };
}
