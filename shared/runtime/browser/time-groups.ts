import { t } from "@lingui/core/macro";

export interface TimeGroup<Row> {
  label: string;
  rows: Row[];
}

/** Rows from the newest to the oldest, under the headings of a list. */
export function groupByTime<Row>(
  rows: readonly Row[],
  timeOf: (row: Row) => number,
  now: number,
): TimeGroup<Row>[] {
  const labels = labelsAt(now);
  const groups: TimeGroup<Row>[] = [];
  for (const row of rows) {
    const time = timeOf(row);
    const label = labels.find(({ from }) => time >= from)?.label ?? t`Older`;
    const last = groups.at(-1);
    if (last?.label === label) last.rows.push(row);
    else groups.push({ label, rows: [row] });
  }
  return groups;
}

function labelsAt(now: number) {
  const midnight = (daysAgo: number) => {
    const date = new Date(now);
    date.setHours(0, 0, 0, 0);
    return date.setDate(date.getDate() - daysAgo);
  };
  return [
    { label: t`Today`, from: midnight(0) },
    { label: t`Yesterday`, from: midnight(1) },
    { label: t`Last 7 days`, from: midnight(6) },
    { label: t`Last 30 days`, from: midnight(29) },
  ];
}
