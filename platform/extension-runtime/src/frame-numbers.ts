import type { PageDocument } from "../../desktop/contract.ts";

const numbers = new Map<string, number>();

/** Extensions know frames by numbers, of which that of a page itself is 0. */
export function frameNumberOf({ frameId, parentFrameId }: PageDocument): number {
  if (parentFrameId === null) return 0;
  const number = numbers.get(frameId) ?? numbers.size + 1;
  numbers.set(frameId, number);
  return number;
}

const documentIds = new WeakMap<PageDocument, string>();

/** A frame that shows another document keeps its number, and each document has an id of its own. */
export function documentIdOf(document: PageDocument): string {
  const id = documentIds.get(document) ?? crypto.randomUUID();
  documentIds.set(document, id);
  return id;
}

/** What a call is meant for in a tab. Without either that is all. */
export interface FrameChoice {
  frameId?: number;
  documentId?: string;
}

export const isChosen = (document: PageDocument, { frameId, documentId }: FrameChoice) =>
  (frameId === undefined || frameNumberOf(document) === frameId) &&
  (documentId === undefined || documentIdOf(document) === documentId);
