import { expect, test } from "vitest";
import { isReservedAppSlug, isValidAppSlug, slugifyAppName, typedAppSlug } from "./app-slug.ts";

test.each([
  ["  My App!! ", "my-app"],
  ["-a-", "a"],
  ["x".repeat(60), "x".repeat(50)],
  [`${"x".repeat(49)} y`, "x".repeat(49)],
  ["?!", ""],
])("makes a slug of %j", (name, slug) => {
  expect(slugifyAppName(name)).toBe(slug);
  expect(isValidAppSlug(slug)).toBe(slug !== "");
});

test("a slug can be typed letter by letter", () => {
  const typed = [..."My Shop"].reduce((text, letter) => typedAppSlug(text + letter), "");
  expect(typed).toBe("my-shop");
});

test.each(["-a", "a-", "A", "x".repeat(51)])("%s is no slug", (text) => {
  expect(isValidAppSlug(text)).toBe(false);
});

test.each([
  [true, ["m", "dev-ci", "dev-api", "docs-local", "dev-ci-web", "tovane-x", "fh-1"]],
  [false, ["api2", "apis", "devapi", "tovane", "my-tovane-x"]],
])("reserved: %s", (isReserved, slugs) => {
  expect(slugs.filter((slug) => isReservedAppSlug(slug) !== isReserved)).toEqual([]);
});
