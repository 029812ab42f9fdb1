import { expect, test } from "vitest";
import type { PageRequest } from "../../desktop/contract.ts";
import { type DeclarativeRule, RuleMatcher } from "./rule-matcher.ts";

type Condition = DeclarativeRule["condition"];

/** A picture that a page of one.test asks for, unless told. */
function request(url: string, type = "image", documentUrl = "https://one.test/page"): PageRequest {
  const page = { getURL: () => "https://one.test/page" } as PageRequest["page"];
  const isMainFrame = documentUrl === page.getURL();
  return { url, type, documentUrl, isMainFrame, page };
}

const rule = (type: string, condition: Condition, priority?: number): DeclarativeRule => ({
  id: 1,
  action: { type },
  condition,
  priority,
});

const refuses = (rules: DeclarativeRule[], ...asked: Parameters<typeof request>) =>
  new RuleMatcher(rules).refuses(request(...asked));

test.for<[Condition, refused: string, passed: string]>([
  [{ urlFilter: "||two.test^" }, "https://a.two.test:80/a", "https://nottwo.test/two.test/"],
  [{ urlFilter: "||TWO.test/Ads" }, "https://two.test/ads/1", "https://two.test/roads"],
  [{ urlFilter: "||tw" }, "https://a.two.test/", "https://a.test/?u=https://two.test"],
  [{ urlFilter: "/ads/" }, "https://two.test/ads/1", "https://two.test/loads"],
  [{ urlFilter: "|https://*.png|" }, "https://two.test/a.png", "https://two.test/a.png?1"],
  [
    { urlFilter: "/Ads", isUrlFilterCaseSensitive: true },
    "https://two.test/Ads",
    "https://two.test/ads",
  ],
  [{ regexFilter: "\\.(png|gif)$" }, "https://two.test/a.gif", "https://two.test/a.gif?1"],
  [{ requestDomains: ["two.test"] }, "https://a.two.test/", "https://three.test/"],
  [{ excludedRequestDomains: ["two.test"] }, "https://three.test/", "https://a.two.test/"],
  [{ domainType: "thirdParty" }, "https://two.test/", "https://cdn.one.test/"],
  [{ domainType: "firstParty" }, "https://cdn.one.test/", "https://two.test/"],
])("%o refuses %s, and not %s", ([condition, refused, passed]) => {
  const rules = [rule("block", condition)];
  expect(refuses(rules, refused)).toBe(true);
  expect(refuses(rules, passed)).toBe(false);
});

test.for<[Condition, refused: string, passed: string]>([
  [{ resourceTypes: ["xmlhttprequest"] }, "fetch", "image"],
  [{ resourceTypes: ["sub_frame"] }, "document", "script"],
  [{ excludedResourceTypes: ["image"] }, "font", "image"],
  [{ resourceTypes: ["other"] }, "manifest", "image"],
])("%o refuses the type %s, and not %s", ([condition, refused, passed]) => {
  const rules = [rule("block", condition)];
  expect(refuses(rules, "https://two.test/", refused)).toBe(true);
  expect(refuses(rules, "https://two.test/", passed)).toBe(false);
});

test("a rule can go by who asks, and none holds that asks for what nobody knows here", () => {
  const from = [rule("block", { initiatorDomains: ["one.test"] })];
  expect(refuses(from, "https://two.test/")).toBe(true);
  expect(refuses(from, "https://two.test/", "image", "https://two.test/frame")).toBe(false);
  expect(refuses([rule("block", { requestMethods: ["post"] } as object)], "https://a.test/")).toBe(
    false,
  );
  expect(refuses([rule("block", { regexFilter: "(" })], "https://a.test/")).toBe(false);
});

test("the strongest rule wins, and among equals the one that leaves the request alone", () => {
  const block = (priority?: number) => rule("block", { urlFilter: "||two.test^" }, priority);
  const url = "https://two.test/a.png";
  const allow = rule("allow", { urlFilter: "a.png" });
  expect(refuses([block(), allow], url)).toBe(false);
  expect(refuses([block(2), allow], url)).toBe(true);

  const onSite = rule("allowAllRequests", {
    requestDomains: ["one.test"],
    resourceTypes: ["main_frame"],
  });
  expect(refuses([block(), onSite], url)).toBe(false);
  expect(refuses([block(), onSite], url, "image", "https://three.test/frame")).toBe(false);
  expect(refuses([block(2), onSite], url)).toBe(true);
});
