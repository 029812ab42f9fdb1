/** The addresses that a pattern means; `*` stands for any text. */
export function urlMatcher(patterns: string[]): (url: string) => boolean {
  const texts = patterns.map((pattern) =>
    pattern.replace(/[.+?^${}()|[\]\\]/g, "\\$&").replaceAll("*", ".*"),
  );
  const expression = new RegExp(`^(?:${texts.join("|")})$`, "s");
  return (url) => patterns.length > 0 && expression.test(url);
}
