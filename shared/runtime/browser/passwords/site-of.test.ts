/*
 * Pins down which pages may get a login kept for an address, by passing both through `siteOf` and
 * then `belongsTo`. Domain and port must match, and a login from an encrypted site must not go to
 * an unprotected page.
 */
import { expect, test } from "vitest";
import { belongsTo, type Site, siteOf } from "./site-of.ts";

test.each<[kept: string, page: string, fits: boolean]>([
  ["https://shop.test/sign-in", "https://shop.test/", true],
  ["https://shop.test", "https://accounts.shop.test/", true],
  ["https://accounts.shop.test", "https://shop.test/", true],
  ["https://shop.co.uk", "https://bank.co.uk/", false],
  ["https://a.github.io", "https://b.github.io/", false],
  ["https://shop.test", "https://shop.test.evil.test/", false],
  ["https://shop.test", "https://shop.test:8443/", false],
  ["https://shop.test", "http://shop.test/", false],
  ["http://shop.test", "https://shop.test/", true],
  ["http://shop.test", "http://shop.test/", true],
  ["shop.test/sign-in", "https://shop.test/", true],
  ["shop.test", "http://shop.test/", false],
  ["https://one.localhost:4680", "http://accounts.one.localhost:4680/", true],
  ["http://one.localhost:4680", "http://two.localhost:4680/", false],
  ["http://192.168.0.1", "http://192.168.0.2/", false],
])("a login for %s is given to %s: %s", (kept, page, fits) => {
  expect(belongsTo(siteOf(kept) as Site, siteOf(page) as Site)).toBe(fits);
});

test.each(["", "tovane://vault", "not a site"])("%j is no site", (text) => {
  expect(siteOf(text)).toBeNull();
});
