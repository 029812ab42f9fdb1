import { expect, test } from "vitest";
import { shorten } from "./short-styles.ts";

test("a style means the same without its line ends", () => {
  const style = `
  /* Why. */
  margin: 0 auto;
  transition:
    opacity 1s,
    color 1s;

  &:hover a, > :first-child {
    content: "a: b";
  }
`;
  expect(shorten(style)).toBe(
    ' margin:0 auto;transition:opacity 1s,color 1s;&:hover a, > :first-child{content:"a: b"}',
  );
});
