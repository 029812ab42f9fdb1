import { ACTIVITY_PAGE_SIZE, ROOT_PAGE_SIZE } from "../../../../sync/definitions/heads.ts";

/** The newest segments of a message, which come with its root page. */
export const RECENT_SEGMENT_COUNT = 80;
/** So many pages of one thread are subscribed at most, root and activity pages together. */
export const maxPageKeys = 48;
/** Leaves room for the steps of a long reply, far back in the thread too. */
export const maxRootPages = 44;

/** The end of the root page that holds a turn: 10 for the turns 1 to 10. */
export function alignRootPage(turnOrder: number): number {
  return Math.ceil(turnOrder / ROOT_PAGE_SIZE) * ROOT_PAGE_SIZE;
}

/** Newest first. */
export function turnsOfRootPage(pageEnd: number): number[] {
  return Array.from({ length: Math.min(pageEnd, ROOT_PAGE_SIZE) }, (_, index) => pageEnd - index);
}

export function threadRootPageKey(threadId: string, pageEnd: number): string {
  return `${threadId}#root:${pageEnd}`;
}

export function rootPageParams(key: string) {
  const { id, page } = parsePageKey(key);
  return { thread_id: id, root_page: Math.floor(Math.max(1, page - 1) / ROOT_PAGE_SIZE) };
}

export function activityPageOf(order: number): number {
  return Math.floor(Math.max(0, order) / ACTIVITY_PAGE_SIZE);
}

export function lastOrderOfActivityPage(page: number): number {
  return ACTIVITY_PAGE_SIZE * (Math.max(0, page) + 1) - 1;
}

/** Null for a message whose segments are all recent. */
export function lastActivityPage(segmentCount: number): number | null {
  const olderCount = segmentCount - RECENT_SEGMENT_COUNT;
  return olderCount > 0 ? activityPageOf(olderCount - 1) : null;
}

export function messageActivityPageKey(messageId: string, page: number): string {
  return `${messageId}#act:${page}`;
}

export function activityPageParams(key: string) {
  const { id, page } = parsePageKey(key);
  return { message_id: id, activity_page: page };
}

function parsePageKey(key: string) {
  return {
    id: key.slice(0, key.lastIndexOf("#")),
    page: Number(key.slice(key.lastIndexOf(":") + 1)),
  };
}
