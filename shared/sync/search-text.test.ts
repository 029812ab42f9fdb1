/*
 * Checks the path from a stored segment to a marked hit: `searchTextTiers` makes the texts that
 * are searched, and `findOccurrences` gives the places of a query in such a text. Tables of cases
 * cover Markdown, the tiers and the folding of letters in many scripts. A last test feeds very
 * long runs of accents.
 */
import { expect, test } from "vitest";
import { foldLetters } from "../fold-letters.ts";
import { findOccurrences } from "./find-occurrences.ts";
import { type SearchableSegment, searchTextTiers } from "./search-text.ts";

/**
 * The spaces around the label show that it gets trimmed, while the outcome is passed on as it is.
 */
const tiersOf = (segment: SearchableSegment) =>
  searchTextTiers(segment, ({ name, errorText }) => ({
    label: ` Ran ${name} `,
    outcome: errorText ?? "",
  }));

// Link targets and images vanish, but formulas keep their backslashes and stars. The cases with
// `$20` and `\[1\]` hold the border: a price or an escaped bracket is no formula.
test.each([
  ["**snake_case** and `a*b`", "snake_case and a*b"],
  ["see [the docs](https://example.com) ![alt](a.png)", "see the docs "],
  ["# Title\n\none\ntwo  \nthree", "Title\none two\nthree"],
  ["- [x] done\n  - inner\n- b\n\n> quote", "done\ninner\nb\nquote"],
  ["| a | b |\n|---|---|\n| 1 | |\n| 2 | 3 |", "a b\n1\n2 3"],
  ["```js\nlet a;\n```\nafter", "let a;\nafter"],
  ["<b>raw</b> &amp; \\*", "<b>raw</b> & *"],
  [
    String.raw`\(\{a\}\,b\) $x*y*z$ \[1\] \[ \] \$5 \(a)`,
    String.raw`\(\{a\}\,b\) $x*y*z$ [1] [ ] $5 (a)`,
  ],
  [
    "$20 ([list](https://a.example)) in US$, \\(by [us](https://a.example)\\)",
    "$20 (list) in US$, (by us)",
  ],
  [
    "\\[\n\\hat{H}\\,*a*b \\\\\n\\]\n\n$$\na & b \\\\\nc\n$$",
    "\\[ \\hat{H}\\,*a*b \\\\ \\]\n$$ a & b \\\\ c $$",
  ],
])("searches %j as the reader sees it", (text, seen) => {
  // The whole list is compared, so this also proves that the blank "expanded" tier is left out.
  expect(tiersOf({ type: "text", content: { text } })).toEqual([{ tier: "always", text: seen }]);
});

// Content comes as a record or as JSON text. Broken JSON yields no tier and no error, and a user's
// text keeps its `#` and stars.
test.each<[SearchableSegment, Record<string, string>]>([
  [{ type: "thinking", content: '{"text":"*hm*"}' }, { expanded: "hm" }],
  [{ type: "text", role: "user", content: { text: "# *a* [b\\]](c)" } }, { always: "# *a* b]" }],
  [
    { type: "tool_call", content: { name: "fs", errorText: "*no*" } },
    { always: "Ran fs", expanded: "*no*" },
  ],
  [{ type: "text", content: "{broken" }, {}],
])("sorts %j into its tiers", (segment, texts) => {
  expect(Object.fromEntries(tiersOf(segment).map(({ tier, text }) => [tier, text]))).toEqual(texts);
});

// Brackets in the third column mark the expected hits. Places count in the original text even
// where folding changes its length: `㈱` matches the three characters `(株)`. Hits do not overlap,
// and a blank query finds nothing.
test.each([
  ["aaaA", " aa ", "[aa][aA]"],
  ["İİ a.b axb", "A.B", "İİ [a.b] axb"],
  ["a b", "  ", "a b"],
  ["İzmir, ızmir", "IZMIR", "[İzmir], [ızmir]"],
  ["Straße, STRASSE", "strasse", "[Straße], [STRASSE]"],
  ["Straße, Strase", "straße", "[Straße], Strase"],
  ["cafe\u0301s, Café", "cafè", "[cafe\u0301]s, [Café]"],
  ["Łódź, đồng", "lodz", "[Łódź], đồng"],
  ["Μαρία, ΜΑΡΙΑ, μαρα", "Μαρια", "[Μαρία], [ΜΑΡΙΑ], μαρα"],
  ["мой, мои, МОИ\u0306", "мой", "[мой], мои, [МОИ\u0306]"],
  ["ＡＢ１ ガイド ｶﾞｲﾄﾞ", "ガイド", "ＡＢ１ [ガイド] [ｶﾞｲﾄﾞ]"],
  ["ﬁn ½ 1", "½", "ﬁn [½] 1"],
  ["ﬁnd, 5 ㎡", "fin", "[ﬁn]d, 5 ㎡"],
  ["ﬁnd, 5 ㎡", "㎡", "ﬁnd, 5 [㎡]"],
  ["d’identité", "d'identité", "[d’identité]"],
  ["that's", "that’s", "[that's]"],
  ["a „b-c“…", '"B‑C"...', "a [„b-c“…]"],
  ["CO₂ m² 10⁻¹⁹", "co2", "[CO₂] m² 10⁻¹⁹"],
  ["CO₂ m² 10⁻¹⁹", "10⁻¹⁹", "CO₂ m² [10⁻¹⁹]"],
  ["−5 °C, 2020–24", "-5", "[−5] °C, 2020–24"],
  ["−5 °C, 2020–24", "0-2", "−5 °C, 202[0–2]4"],
  ["ℏ ≠ ℝ", "ℏ ≠ ℝ", "[ℏ ≠ ℝ]"],
  ["12\u202f500 12\u00a0500", "12 500", "[12\u202f500] [12\u00a0500]"],
  ["Bundes\u00adregierung", "bundesregierung", "[Bundes\u00adregierung]"],
  ["أحمد, ا\u0654حمد, مُحَمَّد", "احمد", "[أحمد], [ا\u0654حمد], مُحَمَّد"],
  ["محمد, محـــمد", "مُحَمَّد", "[محمد], [محـــمد]"],
  ["שָׁלוֹם, בע״מ", "שלום", "[שָׁלוֹם], בע״מ"],
  ['בע״מ, בע"מ, בעמ', 'בע"מ', '[בע״מ], [בע"מ], בעמ'],
  ["会议：预算 会议:预算", "会议：预算", "[会议：预算] [会议:预算]"],
  ["㈱山田 (株)山田", "(株)山", "[㈱山]田 [(株)山]田"],
  ["カ\u3099イト\u3099", "ガイド", "[カ\u3099イト\u3099]"],
])("finds in %j the query %j", (text, query, marked) => {
  // Marks go in from the last hit to the first, as each one shifts what follows it. In "aaaA" the
  // hit 2–4 is marked first, so 0–2 still fits.
  const found = findOccurrences(text, query).toReversed();
  const withMarks = found.reduce(
    (all, { start, end }) => `${all.slice(0, start)}[${all.slice(start, end)}]${all.slice(end)}`,
    text,
  );
  expect(withMarks).toBe(marked);
});

// Unicode normalization sorts the marks below a letter before those above it, so a run this long
// would take very long if the work grew with its square.
test("accents without end keep nobody waiting", () => {
  const [above, below] = ["\u0306", "\u0316"].map((accent) => accent.repeat(200_000));
  expect(foldLetters(`A${above}${below}b`)).toBe("ab");
  // The accented letter fits the start of the query, but no "a" follows, so the search must give
  // up after the whole run.
  expect(findOccurrences(`и${above}`, "йa")).toEqual([]);
});
