/*
 * Compares the whole rewritten policy text, so the order of directives counts as well as their
 * sources.
 */
import { expect, test } from "vitest";
import { withOrigins } from "./site-policy.ts";

const own = "https://x.extension.invalid";

// Without default-src, a lone script-src gains nothing. A child-src alone also yields a frame-src
// with its sources, and 'none' gives way to the origin.
test.each([
  ["script-src 'self'", "script-src 'self'"],
  ["img-src 'none'; script-src 'self'", `img-src ${own}; script-src 'self'`],
  ["child-src a.example", `child-src a.example ${own}; frame-src a.example ${own}`],
  [
    "default-src 'self'; img-src *",
    `default-src 'self'; img-src * ${own}; ${["media", "font", "style", "frame", "child"]
      .map((name) => `${name}-src 'self' ${own}`)
      .join("; ")}`,
  ],
  ["img-src a.example, frame-src 'none'", `img-src a.example ${own}, frame-src ${own}`],
])("the policy %s lets extensions show their own", (policy, expected) => {
  expect(withOrigins(policy, [own])).toBe(expected);
});
