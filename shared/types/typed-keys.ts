/** A key that was pressed in one page and is meant for another. */
export interface TypedKey {
  key: string;
  code: string;
  shiftKey: boolean;
  /** When it was pressed, in milliseconds since 1970: what several pages have got comes together in its order. */
  time: number;
}

/** Between a page and whichever other page of its window gets the keyboard next, or had it before. */
export interface TypedKeysBridge {
  send(keys: TypedKey[]): void;
  onArrival(listener: (keys: TypedKey[]) => void): () => void;
}
