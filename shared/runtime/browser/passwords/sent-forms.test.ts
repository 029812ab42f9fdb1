/*
 * Checks how a run of looks at a page is judged as a form that worked or failed. Each row lists
 * what successive looks find, and a stub browser hands these out one per polling step. Fake timers
 * let the polling run through its steps at once.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { AppRuntime } from "../../app-runtime.ts";
import type { FieldSight, SentForm } from "../page-scripts/watch-fields.ts";
import { hasFormWorked } from "./sent-forms.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const url = "https://trains.test/sign-in";
const sight = (document: string, changes: Partial<FieldSight> = {}): FieldSight => {
  return {
    document,
    url,
    isSeen: false,
    isEmpty: false,
    isLedOn: false,
    isError: false,
    isUnanswered: false,
    ...changes,
  };
};
const form = sight("first", { isSeen: true });

/**
 * The field is out of sight while a request is still pending, which holds back the count of gone
 * steps for a password but not for an address.
 */
const spinner = sight("first", { isUnanswered: true });

const emptied = { isSeen: true, isEmpty: true };
const change = { password: "old", "new-password": "new" };

// A null stands for a look that finds no page yet. Rows without values send a password alone, so
// they wait for an answer and do not count as a change.
test.each<
  [worked: boolean, what: string, sights: (FieldSight | null)[], values?: SentForm["values"]]
>([
  [true, "the form goes", [form, sight("first")]],
  [true, "another page comes", [form, null, sight("next")]],
  [false, "the form stays", [form]],
  [false, "the form comes back with its page", [form, null, sight("next", { isSeen: true })]],
  [false, "the form is back after a moment", [form, sight("first"), form]],
  [
    false,
    "a spinner stands in its place until the answer",
    [...Array(9).fill(spinner), sight("first"), form],
  ],
  [true, "an address leads on to the next step", [spinner, spinner, form], { street: "Ring 1" }],
  [true, "it is gone for good, and no answer is ever seen", [spinner]],
  [false, "the site refuses it", [form, sight("first", { isError: true })]],
  [false, "the site shows an error", [form, null, sight("next", { isError: true })]],
  [
    true,
    "a change leads to the empty form",
    [sight("next", { ...emptied, isLedOn: true })],
    change,
  ],
  [true, "a change empties its form", [form, sight("first", emptied)], change],
  [false, "a change is answered by the empty form", [sight("next", emptied)], change],
  [false, "a sign-in leads to the empty form", [sight("next", { ...emptied, isLedOn: true })]],
])("it is %s that a form has worked when %s", async (worked, _, sights, values) => {
  const left = [...sights];
  const browser = {
    viewTabs: new Map([["t", { isLive: true, isLoading: false }]]),
    // The last sight is never used up: it repeats for as long as the polling goes on. So a lone
    // `form` stands there for all 200 steps, and a lone `spinner` is judged only when they run
    // out.
    executeJS: async () => (left.length > 1 ? left.shift() : left[0]),
  } as unknown as AppRuntime["browser"];
  const sent = {
    document: "first",
    url,
    values: values ?? { password: "open sesame" },
    isOfUser: true,
    isSuggested: false,
  };
  // This must not be awaited before the timers run, since each step waits on a faked timeout and
  // would never end.
  const outcome = hasFormWorked({ browser }, "t", sent, new AbortController().signal);
  await vi.runAllTimersAsync();
  expect(await outcome).toBe(worked);
});
