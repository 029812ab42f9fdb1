import { Hono } from "hono";
import type { ServiceEnv } from "../env.ts";

const ads: Record<string, { colour: string; text: string }> = {
  goats: { colour: "#c2410c", text: "GOATS! Half price, today only" },
  umbrellas: { colour: "#6d28d9", text: "Is your umbrella SLOW? Find out now" },
};

/** The pictures that a page of the villages is paid for. */
export const adPictures = Object.keys(ads).map((name) => `/${name}.svg`);

/** Answers with nothing but such pictures. */
export function adSite(): Hono<ServiceEnv> {
  const host = new Hono<ServiceEnv>();
  for (const [name, { colour, text }] of Object.entries(ads)) {
    const picture = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 640 120"><rect width="640" height="120" fill="${colour}"/><text x="320" y="70" font-family="sans-serif" font-size="30" font-weight="bold" fill="white" text-anchor="middle">${text}</text></svg>`;
    host.get(`/${name}.svg`, (c) => c.body(picture, 200, { "Content-Type": "image/svg+xml" }));
  }
  return host;
}

/** What ad blockers of this machine go by. */
export function filterList(): Hono<ServiceEnv> {
  const list = "! Title: Ads of the sample pages\n||ads.localhost^\n";
  return new Hono<ServiceEnv>().get("/list.txt", (c) => c.text(list));
}
