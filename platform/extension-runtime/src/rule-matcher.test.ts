/*
 * Checks how RuleMatcher picks among rules and what comes of its decisions, along with withEdits
 * and the messages of faultOf. The helpers build a request, a rule and a fresh matcher for each
 * question, so no test leaves state for the next. Tables list a condition with one case that it
 * catches and a near miss that it has to let pass.
 */
import { expect, test } from "vitest";
import type { PageRequest } from "../../desktop/contract.ts";
import { type DeclarativeRule, faultOf, type RuleAction } from "./declarative-rule.ts";
import { withEdits } from "./rule-changes.ts";
import { RuleMatcher } from "./rule-matcher.ts";

type Condition = DeclarativeRule["condition"];

/** A picture that a page of one.test asks for, unless told. */
function request(url: string, type = "image", documentUrl = "https://one.test/page"): PageRequest {
  // The matcher asks a page for its address alone, so this much of one is enough. A documentUrl
  // other than that address makes the request come from a frame.
  const page = { getURL: () => "https://one.test/page" } as PageRequest["page"];
  const isMainFrame = documentUrl === page.getURL();
  return { url, method: "GET", type, documentUrl, isMainFrame, page };
}

const rule = (type: string, condition: Condition, priority?: number): DeclarativeRule => ({
  id: 1,
  action: { type },
  condition,
  priority,
});

/** It may change what goes to other sites than this one. */
const closedSite = "https://closed.test/";

const decide = (rules: DeclarativeRule[], ...asked: Parameters<typeof request>) =>
  new RuleMatcher(rules, {
    baseUrl: "https://own.extension.invalid/",
    // Blocking is allowed everywhere, as it needs no access to the site; whatever else a rule does
    // fails on closedSite.
    mayAct: (action, url) => action === "block" || !url.startsWith(closedSite),
    tabIdOf: () => 7,
  }).decide(request(...asked));

/**
 * No decision at all counts as not refused, just like one that holds header edits.
 */
const refuses = (...asked: Parameters<typeof decide>) => decide(...asked)?.isRefused ?? false;

// The near misses mark the borders of the filter signs: "||two.test^" takes the port's colon as
// the end of the name, but finds no start of a name in "nottwo.test" and does not look in the
// path. The filters also differ in how the matcher files them: "/ads/" is just long enough to be
// found by its five letters, "/Ads" and "||tw" are too short and are tried on each request.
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

// The types come in Chromium's words and the conditions in those of the API, so "fetch" has to
// arrive as "xmlhttprequest" and "manifest", which has no word of its own, as "other". The last
// row shows that a rule without types passes over the page itself.
test.for<[Condition, refused: string, passed: string]>([
  [{ resourceTypes: ["xmlhttprequest"] }, "fetch", "image"],
  [{ resourceTypes: ["sub_frame"] }, "document", "script"],
  [{ excludedResourceTypes: ["image"] }, "font", "image"],
  [{ resourceTypes: ["other"] }, "manifest", "image"],
  [{ resourceTypes: ["main_frame"] }, "page", "document"],
  [{ urlFilter: "two" }, "image", "page"],
])("%o refuses the type %s, and not %s", ([condition, refused, passed]) => {
  const rules = [rule("block", condition)];
  expect(refuses(rules, "https://two.test/", refused)).toBe(true);
  expect(refuses(rules, "https://two.test/", passed)).toBe(false);
});

test("a rule can go by who asks, and how", () => {
  const from = [rule("block", { initiatorDomains: ["one.test"] })];
  expect(refuses(from, "https://two.test/")).toBe(true);
  // The frame at two.test asks here, and it counts as the initiator although the page around it is
  // one.test.
  expect(refuses(from, "https://two.test/", "image", "https://two.test/frame")).toBe(false);
  // Asks with GET from tab 7, so a list with "post" does not take the request in and an exclusion
  // of 7 keeps it out.
  const held = (condition: Condition) => refuses([rule("block", condition)], "https://a.test/");
  expect(held({ requestMethods: ["post"] })).toBe(false);
  expect(held({ excludedRequestMethods: ["post"] })).toBe(true);
  expect(held({ tabIds: [7] })).toBe(true);
  expect(held({ excludedTabIds: [7] })).toBe(false);
});

// Undefined stands for a request that stays where it is, be it that the target equals the address
// or that the owner may not act there.
test.for<[RuleAction["redirect"], from: string, to: string | undefined]>([
  [{ url: "https://other.test/" }, "https://two.test/a", "https://other.test/"],
  [{ extensionPath: "/none.js" }, "https://two.test/a", "https://own.extension.invalid/none.js"],
  [{ regexSubstitution: "https://\\2.test/\\1" }, "https://two.test/a", "https://a.test/two"],
  [{ transform: { scheme: "http", host: "a.test" } }, "https://two.test/a?b", "http://a.test/a?b"],
  [
    { transform: { queryTransform: { removeParams: ["from"] } } },
    "https://two.test/a?from=b&c=d",
    "https://two.test/a?c=d",
  ],
  // Nothing to change, so it stays, however its query is written.
  [
    { transform: { queryTransform: { removeParams: ["from"] } } },
    "https://two.test/a?c=%20d&e",
    undefined,
  ],
  [{ url: "https://other.test/" }, `${closedSite}a`, undefined],
])("%o leads %s to %s", ([redirect, from, to]) => {
  // One pattern serves both to match the address and to fill the marks of regexSubstitution; the
  // other redirects need it just for the match.
  const condition = { regexFilter: "^https://(\\w+)\\.test/(\\w+).*" };
  const rules = [{ id: 1, condition, action: { type: "redirect", redirect } }];
  expect(decide(rules, from)?.redirectUrl).toBe(to);
});

test("headers change as the strongest rule says, unless a stronger one leaves the request alone", () => {
  const edit = (value: string, priority: number): DeclarativeRule => {
    const requestHeaders = [{ header: "X-Name", operation: "set", value }];
    return {
      ...rule("modifyHeaders", {}, priority),
      action: { type: "modifyHeaders", requestHeaders },
    };
  };
  // The edit with priority 2 comes first in the list, so "b" is set and the later "a" is passed
  // over. The key keeps the spelling "x-name" of the headers given.
  const { requestHeaders = [] } = decide([edit("a", 1), edit("b", 2)], "https://a.test/") ?? {};
  expect(withEdits({ "x-name": "", Accept: "*/*" }, requestHeaders, ", ")).toEqual({
    "x-name": "b",
    Accept: "*/*",
  });
  // The allow rule has the default priority of 1, so the edit with 2 stands above it and stays,
  // while the one with 1 falls away.
  const left = decide([edit("a", 1), rule("allow", {}), edit("b", 2)], "https://a.test/");
  expect(left?.requestHeaders).toHaveLength(1);
  const added = ["append", "append", "set", "remove"].map((operation) => ({
    header: "Vary",
    operation,
    value: "b",
  }));
  // Both appends join, giving "a", "b" and "b" on lines of their own; the set and the remove come
  // after an append and are skipped.
  expect(withEdits({ vary: "a" }, added, "\n")).toEqual({ vary: "a\nb\nb" });
});

test.for<[Partial<DeclarativeRule>, fault: string | null]>([
  [{ action: { type: "block" } }, null],
  [{ action: { type: "replace" } }, 'has the action "replace", which is not available'],
  [
    { condition: { responseHeaders: [] } as object },
    'has the condition "responseHeaders", which is not available',
  ],
  [{ condition: { regexFilter: "(" } }, "has an invalid regexFilter"],
  [
    { action: { type: "redirect", redirect: { url: "javascript:0" } } },
    "redirects to no address that a page can be led to",
  ],
  [
    {
      action: {
        type: "modifyHeaders",
        responseHeaders: [{ header: "Set-Cookie", operation: "remove" }],
      },
    },
    'changes the header "Set-Cookie", which is not available',
  ],
])("what is wrong with %o is said: %s", ([part, fault]) => {
  // Each row names just the part that differs from a plain blocking rule, which itself has no
  // fault. A null in the table stays null instead of becoming a message.
  const text = faultOf({ id: 3, action: { type: "block" }, ...part });
  expect(text).toBe(fault && `Rule with id 3 ${fault}`);
});

test("the strongest rule wins, and among equals the one that leaves the request alone", () => {
  const block = (priority?: number) => rule("block", { urlFilter: "||two.test^" }, priority);
  const url = "https://two.test/a.png";
  const allow = rule("allow", { urlFilter: "a.png" });
  // Both have priority 1, so the kind of action decides; a block with priority 2 wins by its
  // number.
  expect(refuses([block(), allow], url)).toBe(false);
  expect(refuses([block(2), allow], url)).toBe(true);

  // This one is matched against the documents around the picture, not against the picture, whose
  // host is two.test.
  const onSite = rule("allowAllRequests", {
    requestDomains: ["one.test"],
    resourceTypes: ["main_frame"],
  });
  expect(refuses([block(), onSite], url)).toBe(false);
  // The frame that asks is on three.test, but the page that holds it is on one.test, and one
  // matching document is enough.
  expect(refuses([block(), onSite], url, "image", "https://three.test/frame")).toBe(false);
  expect(refuses([block(2), onSite], url)).toBe(true);
});
