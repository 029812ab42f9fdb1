import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { AppRuntime } from "../../app-runtime.ts";
import type { FieldSight } from "../page-scripts/watch-fields.ts";
import { hasFormWorked } from "./sent-forms.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const url = "https://trains.test/sign-in";
const sight = (document: string, changes: Partial<FieldSight> = {}): FieldSight => {
  return { document, url, isSeen: false, isError: false, ...changes };
};
const form = sight("first", { isSeen: true });

test.each<[worked: boolean, what: string, sights: (FieldSight | null)[]]>([
  [true, "the form goes", [form, sight("first")]],
  [true, "another page comes", [form, null, sight("next")]],
  [false, "the form stays", [form]],
  [false, "the form comes back with its page", [form, null, sight("next", { isSeen: true })]],
  [false, "the form is back after a moment", [form, sight("first"), form]],
  [false, "the site refuses it", [form, sight("first", { isError: true })]],
  [false, "the site shows an error", [form, null, sight("next", { isError: true })]],
])("it is %s that a sign-in has worked when %s", async (worked, _, sights) => {
  const left = [...sights];
  const browser = {
    viewTabs: new Map([["t", { isLive: true, isLoading: false }]]),
    executeJS: async () => (left.length > 1 ? left.shift() : left[0]),
  } as unknown as AppRuntime["browser"];
  const sent = {
    document: "first",
    url,
    values: { password: "open sesame" },
    isOfUser: true,
    isSuggested: false,
  };
  const outcome = hasFormWorked({ browser }, "t", sent, new AbortController().signal);
  await vi.runAllTimersAsync();
  expect(await outcome).toBe(worked);
});
