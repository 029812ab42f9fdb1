/*
 * Runs whole SVG texts through resolveSvgColorScheme and compares the full output, so a change to
 * an element that no rule names fails as well.
 */
import { expect, test } from "vitest";
import { resolveSvgColorScheme } from "./svg-color-scheme.ts";

const rule = (scheme: string, id: string, fill: string) =>
  `@media (prefers-color-scheme: ${scheme}) { #${id} { fill: ${fill}; } }`;

test("elements take the colour that the rule of the scheme gives them", () => {
  // LIGHT checks that case is ignored. The double quotes in the url must turn single, because the
  // fill lands inside a double-quoted attribute.
  const style = `<style>${rule("dark", "p", "#fff")}${rule("LIGHT", "q", 'url("#r")')}</style>`;
  // Neither may change: pp merely begins with the id, and the attribute name ID is not matched.
  const others = '<path id="pp"/><path ID="p"/>';
  const svg = `<svg>${style}<path fill="#000" id="p"/><g id='q'></g>${others}</svg>`;
  expect(resolveSvgColorScheme(svg, "dark")).toBe(
    `<svg>${style}<path id="p" fill="#fff"/><g id='q'></g>${others}</svg>`,
  );
  expect(resolveSvgColorScheme(svg, "light")).toBe(
    `<svg>${style}<path fill="#000" id="p"/><g id='q' fill="url('#r')"></g>${others}</svg>`,
  );
  // A second declaration keeps the rule from matching.
  const plain = `<svg><style>@media (prefers-color-scheme:dark){#p{fill:red;stroke:red}}</style></svg>`;
  expect(resolveSvgColorScheme(plain, "dark")).toBe(plain);
});

test.each(["@media(", "@media (prefers-color-scheme:dark", "<a ", "@media(){#a{fill:a ", " "])(
  "a long text of %j holds up nobody",
  (part) => {
    // One valid rule in front avoids the early return, so the tag pattern also runs over the long
    // rest.
    const rules = rule("dark", "p", "#fff");
    const text = rules + part.repeat(3_000_000 / part.length);
    expect(resolveSvgColorScheme(text, "dark")).toBe(text);
  },
);
