/*
 * Checks the folding of letters and the search in order that all four helpers build on. The first
 * test holds word search and letter search against the same pairs, the others pin the LIKE pattern
 * and the exact scores.
 */
import { expect, test } from "vitest";
import {
  matchesWordsInOrder,
  pickerOptionMatches,
  searchLikePattern,
  searchTextScore,
} from "./search-text.ts";

// The two searches differ on "_" and "-": as words "a_b-c" is a, b and c, but as letters the
// underscore itself must be found.
test.each([
  // query, text, as words, as letters
  ["a_b-c", "A/big.cat", true, false],
  ["src/app Main", "src\\app\\main.ts", true, false],
  ["beta alpha", "alpha beta", false, false],
  ["aa a", "aa", false, false],
  ["stg", "Settings", false, true],
  ["francais", "Français", true, true],
  [" Éspa ", "espanol", true, true],
  ["한국", "한국어", true, true],
  ["하", "한국어", false, true],
  ["izmir", "İzmir", true, true],
  ["İZMİR", "izmir", true, true],
  ["ışık", "Işık", true, true],
  ["isik", "IŞIK", true, true],
  ["strasse", "Hauptstraße", true, true],
  ["STRAẞE", "strasse", true, true],
  ["ab1", "ＡＢ１", true, true],
  ["ｶﾞ", "ガ", true, true],
  ["_", "a_b", true, true],
  ["_", "ab", false, false],
  ["ÜBER", "Übersicht", true, true],
  ["  ", "", true, true],
  ["x", "", false, false],
])("matches %j against %j", (query, text, asWords, asLetters) => {
  expect(matchesWordsInOrder(text, query)).toBe(asWords);
  expect(pickerOptionMatches(query, [undefined, text])).toBe(asLetters);
});

test("makes a pattern of the words", () => {
  const queries = ["src/app Main", " ", "_", "100% Café"];
  expect(queries.map(searchLikePattern)).toEqual(["%src%app%main%", "%", "%\\_%", "%100\\%%cafe%"]);
});

test("ranks an equal label above a beginning, and early words above late ones", () => {
  const labels = ["Plan", "Planets", "A plan", `${"long ".repeat(20)}plan`, "Other"];
  const scores = labels.map((label) => searchTextScore(label, `${label} Threads`, " plan"));
  // "A plan" has the word at 2, so 80 - 2 = 78; behind 100 letters the floor of 10 holds.
  // "Planets" gets 100 + 120.
  expect(scores).toEqual([320, 220, 78, 10, -1000]);
});
