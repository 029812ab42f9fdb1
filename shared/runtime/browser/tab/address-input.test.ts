/*
 * Checks when text typed over a page's address outlasts the page's navigations and when it gives
 * way. An AddressInput is set above a real WebPage, with a Map in place of the stored entries. The
 * tests go on through goOn, which changes the address and raises the generation together, because
 * the input compares both to decide whether the text still stands.
 */
import { expect, onTestFinished, test } from "vitest";
import { WebPage } from "../pages/web-page.ts";
import { AddressInput } from "./address-input.ts";
import type { TypedAddress } from "./typed-addresses.ts";

function openPage({ left, incognito }: { left?: TypedAddress; incognito?: boolean } = {}) {
  // An entry has to be here before the input is built, since the constructor is what looks for it.
  const kept = new Map(left && [["tab", left]]);
  const page = new WebPage({ url: "https://a.test/", incognito });
  page.update({ isLive: true, navigationGeneration: 1 });
  const input = new AddressInput("tab", page, () => ({
    get: (id) => kept.get(id),
    put: (id, entry) => void kept.set(id, entry),
    remove: (id) => void kept.delete(id),
  }));
  onTestFinished(() => input.close());
  const goOn = (url: string) =>
    page.update({ url, navigationGeneration: page.navigationGeneration + 1 });
  return { goOn, input, kept, page };
}

test("what is being typed stays when the page goes on, and gives way once the field is left", () => {
  const { goOn, input, kept } = openPage();
  input.setFocused(true);
  input.type("two wor");
  goOn("https://a.test/late");
  expect(input.text).toBe("two wor");
  // Leaving notes generation 2 as the last one, so the text still stands; the next goOn makes it 3
  // and the page's address shows.
  input.setFocused(false);
  expect(input.text).toBe("two wor");
  goOn("https://a.test/next");
  expect(input.text).toBe("https://a.test/next");
  goOn("https://a.test/late");
  // Text that has given way is cleared, here and in the Map, when the field is next entered.
  input.setFocused(true);
  expect([input.text, kept.size]).toEqual(["https://a.test/late", 0]);
});

test.each(["another window", "an earlier start"])(
  "what was typed in %s stays while the page opens here, and no longer",
  (where) => {
    const left = { text: "two wor", url: "https://a.test/" };
    const { goOn, input } = openPage(where === "an earlier start" ? { left } : {});
    if (where === "another window") input.takeOver(left.text);
    goOn("https://a.test/");
    expect(input.text).toBe("two wor");
    goOn("https://a.test/next");
    expect(input.text).toBe("https://a.test/next");
  },
);

test("above another page nothing stays, and what is typed above a private one is not kept", () => {
  const { input } = openPage({ left: { text: "two wor", url: "https://b.test/" } });
  expect(input.text).toBe("https://a.test/");
  const secret = openPage({ incognito: true });
  secret.input.type("two wor");
  expect([secret.input.text, secret.kept.size]).toEqual(["two wor", 0]);
});
