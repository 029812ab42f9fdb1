/**
 * What storage and database keep of an entry: when it was written, a colon, and its JSON. So the newer
 * of two states is known without reading them. Without JSON the entry has been removed.
 */
export type UnsentState = string;

export function unsentState(writtenAt: number, json: string): UnsentState {
  return `${writtenAt}:${json}`;
}

export function writtenAtOf(state: UnsentState | null | undefined): number {
  return state ? Number.parseInt(state, 10) : 0;
}

export function jsonOf(state: UnsentState | null | undefined): string {
  return state ? state.slice(state.indexOf(":") + 1) : "";
}
