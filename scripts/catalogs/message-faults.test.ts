/*
 * Holds translations against their English and lists the faults that each should give, in the
 * order in which they are found. An empty list means that the translation can be shown.
 */
import { expect, test } from "vitest";
import { messageFaults } from "./message-faults.ts";

const tabs = "Close {count, plural, one {# tab} other {# tabs}}";

// Russian lacks "many" before "few" because numbers are tried from 0 up: 0 takes "many", 2 takes
// "few". In the last row {name} stands in one form of four, but English has it in every case, so
// it counts as lacking.
test.each([
  ["de", "{0} of <0>{name}</0>", "<0>{name}</0>: {0}", []],
  ["uk", "Delete {name}", "Видалити {name", ["cannot be read: Unexpected message end"]],
  ["fr", "Delete {name}", "Supprimer {nom}", ["lacks {name}", "has an unknown {nom}"]],
  ["fr", "{0} in {1}", "l'{0} d'{1}", ["lacks {0}: ' before a brace quotes it, write ’"]],
  ["de", "Read <0>more</0>", "<0>Mehr lesen", ["lacks </0>"]],
  ["de", "By {name}: ", "Von {name}:", ["has other blanks or line breaks at an end"]],
  ["ru", tabs, "{count, plural, one {#} other {#}}", ["lacks the plural form many, few"]],
  ["ru", tabs, "{count, plural, one {#} few {#} many {#} other {#}}", []],
  // The form for millions is left out.
  ["fr", tabs, "{count, plural, one {#} other {#}}", []],
  ["ja", tabs, "{count, plural, other {#}}", []],
  ["ru", "{n, plural, other {# found}}", "Найдено: {n, plural, other {#}}", []],
  ["de", tabs, "{count, plural, =1 {einen} other {#}}", []],
  ["pl", "{n} of {name}", "{n, plural, one {{name}} few {#} many {#} other {#}}", ["lacks {name}"]],
])("%s: %s → %s", (locale, english, translation, faults) => {
  expect(messageFaults(locale, english, translation)).toEqual(faults);
});
