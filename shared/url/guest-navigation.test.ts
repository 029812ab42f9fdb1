/*
 * Runs `decideGuestNavigation` over a table of requests and compares each decision.
 */
import { expect, test } from "vitest";
import { decideGuestNavigation, type GuestNavRequest } from "./guest-navigation.ts";

const url = "https://b.test/";
/**
 * Together with `url` these fields give "open", as the last row shows, so a row that spreads them
 * and expects "allow" shows which changed field tips the decision.
 */
const embed = { surface: "embed", isTopFrame: true, currentUrl: "https://a.test/x" } as const;

test.each<[GuestNavRequest, string]>([
  [{ ...embed, url, isSameDocument: true }, "allow"],
  [{ url: " About:Blank ", kind: "window-open" }, "allow"],
  [{ url, kind: "window-open" }, "open"],
  [{ url: "tovane://settings" }, "allow"],
  [{ url: "tovane://settings", isTopFrame: true }, "open"],
  [{ url: "mailto:a@b.test", surface: "embed" }, "open"],
  [{ url, isTopFrame: true }, "allow"],
  [{ ...embed, url, isTopFrame: false }, "allow"],
  [{ ...embed, url, currentUrl: "about:blank" }, "allow"],
  [{ ...embed, url: "https://a.test/y" }, "allow"],
  [{ ...embed, url }, "open"],
])("%j: %s", (request, decision) => {
  expect(decideGuestNavigation(request)).toBe(decision);
});
