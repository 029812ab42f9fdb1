import type { MessageDescriptor } from "@lingui/core";
import { msg } from "@lingui/core/macro";
import { translate } from "../../locale/i18n.ts";
import {
  type ThreadDateBucket,
  threadDateBucket,
} from "../conversation/thread/list/thread-families.ts";

export interface DayHeader {
  kind: "header";
  label: string;
  key: string;
}

/** Where a row stands in its group. */
export interface GroupPlace {
  first: boolean;
  last: boolean;
}

const labels: Record<ThreadDateBucket, MessageDescriptor> = {
  today: msg`Today`,
  yesterday: msg`Yesterday`,
  "previous-7-days": msg`Last 7 days`,
  "previous-30-days": msg`Last 30 days`,
  older: msg`Older`,
};

/** Puts a header above the rows of a day or more. The rows come sorted, the newest first. */
export function groupByDay<Row, Item>(
  rows: readonly Row[],
  timeOf: (row: Row) => number,
  toItem: (row: Row, place: GroupPlace) => Item,
): (DayHeader | Item)[] {
  const now = Date.now();
  const buckets = rows.map((row) => threadDateBucket(timeOf(row), now));
  return rows.flatMap((row, index) => {
    const bucket = buckets[index] as ThreadDateBucket;
    const [first, last] = [bucket !== buckets[index - 1], bucket !== buckets[index + 1]];
    const label = translate(labels[bucket]);
    const item = toItem(row, { first, last });
    return first ? [{ kind: "header", label, key: `h-${label}` } as const, item] : [item];
  });
}
