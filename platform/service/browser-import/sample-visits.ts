import type { ImportedPage } from "#shared/types/browser-import.ts";
import type { ServiceParts } from "../parts.ts";
import { villagePages } from "../web-sites/village-pages.ts";
import { HistoryChanges, type HistoryParts, type HistoryPlace } from "./history-changes.ts";

const dayMs = 86_400_000;
const spanMs = 730 * dayMs;
const sites = ["one", "two"] as const;

/** Every fourth page has told none. */
const titles = [
  "Timetable",
  "What the council has decided about the bridge, the mill, the meadow behind the school and all that was left over from last year",
  "Letters to the editor",
  null,
];

/** A history to try: so many pages, visited over the last two years, and those of the sample sites yesterday. */
export function addSampleVisits(
  parts: HistoryParts & Pick<ServiceParts, "settings">,
  place: HistoryPlace,
  count: number,
): void {
  const { clock, database, settings } = parts;
  const now = clock.now();
  const villages = sites.flatMap((site) =>
    Object.keys(villagePages).map((path) => settings.originOf(site) + path),
  );
  const pages = Array.from({ length: count }, (_, index): ImportedPage => {
    const village = villages[index];
    if (village) return { url: village, title: null, visits: [[now - dayMs - index, "link"]] };
    const title = titles[index % titles.length];
    const last = now - Math.floor((spanMs * (index + 1)) / count);
    return {
      url: `${settings.originOf(sites[index % 2] ?? "one")}/?article=${index}`,
      title: title ? `${title} ${index}` : null,
      visits: Array.from({ length: 1 + (index % 5) }, (_, visit) => [
        last - visit * 7 * dayMs,
        visit % 3 ? "link" : "typed",
      ]),
    };
  });
  database.transaction(() => new HistoryChanges(parts, place, pages).write());
}
