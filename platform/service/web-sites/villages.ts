import { picturePng, smallPhotoJpeg } from "../samples/media.ts";
import type { Site } from "./site-page.ts";

/** A village in the hills with its web site, and the one that its pages lead to. */
export interface Village {
  site: Site;
  other: Site;
}

const furtherSites = 40;

/** The neighbours "one" and "two", a second host of the first, and "site1" to "site40", of which each leads to the next. */
export function villagesByName(originOf: (name: string) => string): Map<string, Village> {
  const villageSite = (name: string, look: Pick<Site, "name" | "colour" | "picture">): Site => ({
    ...look,
    origin: originOf(name),
    adOrigin: originOf("ads"),
  });
  const one = villageSite("one", {
    name: "One",
    colour: "#2f6f4f",
    picture: ["image/jpeg", smallPhotoJpeg],
  });
  const two = villageSite("two", {
    name: "Two",
    colour: "#a4502c",
    picture: ["image/png", picturePng],
  });
  const further = Array.from({ length: furtherSites }, (_, index) =>
    villageSite(`site${index + 1}`, {
      name: `Site ${index + 1}`,
      colour: `hsl(${index * 47} 45% 35%)`,
      picture: ["image/png", picturePng],
    }),
  );
  return new Map([
    ["one", { site: one, other: two }],
    ["accounts.one", { site: { ...one, origin: originOf("accounts.one") }, other: two }],
    ["two", { site: two, other: one }],
    ...further.map((site, index): [string, Village] => [
      `site${index + 1}`,
      { site, other: further[(index + 1) % further.length] as Site },
    ]),
  ]);
}
