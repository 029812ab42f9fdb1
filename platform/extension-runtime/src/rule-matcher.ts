/*
 * Decides what the rules of one extension make of a request. The constructor files each rule under
 * a host, under five letters of its filter or in a list for any address, so that decide tries a
 * small part of them. Among the candidates that match and that the owner permits, the highest rank
 * wins, while header edits are gathered apart. Rules for whole documents are held against the
 * documents around the request and can overrule weaker ones. Patterns are compiled on first use
 * and kept.
 */
import { getDomain } from "tldts";
import type { PageRequest, WebContents } from "../../desktop/contract.ts";
import {
  type DeclarativeRule,
  type HeaderEdit,
  type RuleAction,
  type RuleCondition,
  ruleActions,
} from "./declarative-rule.ts";
import { targetOf } from "./rule-changes.ts";

/** Chromium's words in those of the API. */
const resourceTypes: Record<string, string> = {
  page: "main_frame",
  document: "sub_frame",
  xhr: "xmlhttprequest",
  fetch: "xmlhttprequest",
  eventsource: "xmlhttprequest",
  cspviolationreport: "csp_report",
};
/**
 * These have the same name on both sides; a type in neither list becomes "other".
 */
const sameTypes = ["stylesheet", "image", "media", "font", "script", "ping", "websocket"];

interface Asked {
  url: string;
  method: string;
  host: string;
  type: string;
  /** Of the document that asks. */
  askerHost: string;
  askerUrl: string;
  page: WebContents;
}

interface Rule {
  /** Higher ones win. */
  rank: number;
  action: RuleAction;
  /**
   * Like targetFor it is taken off the rule and called alone, so neither may rely on this.
   */
  matches(asked: Asked): boolean;
  targetFor(url: string): string | null;
}

/** What the rules of an extension make of a request. */
export interface RuleDecision {
  isRefused?: boolean;
  redirectUrl?: string;
  /** Stronger ones first. */
  requestHeaders: HeaderEdit[];
  responseHeaders: HeaderEdit[];
}

/** Of the extension. */
export interface RuleOwnerInfo {
  baseUrl: string;
  /** Whether it may do that there, and not only keep a page from loading it. */
  mayAct(action: string, url: string, page: WebContents): boolean;
  tabIdOf(page: WebContents): number;
}

/** There may be many thousand rules, most of them for a few hosts. */
export class RuleMatcher {
  private readonly byHost = new Map<string, Rule[]>();
  /** By letters that stand in each address for which they hold. */
  private readonly byLetters = new Map<string, Rule[]>();
  private readonly anywhere: Rule[] = [];
  /** They leave alone whatever the documents ask for that they name. */
  private readonly forDocuments: Rule[] = [];

  constructor(
    rules: readonly DeclarativeRule[],
    private readonly owner: RuleOwnerInfo,
  ) {
    for (const { action, priority = 1, condition = {} } of rules) {
      const pattern = patternOf(condition);
      // Priority counts first, the place in ruleActions breaks ties. With n actions, priority 1
      // ends at 2n - 1 and priority 2 begins at 2n, so no action lifts a rule over a higher
      // priority.
      const rule: Rule = {
        rank: priority * ruleActions.length + ruleActions.indexOf(action.type),
        action,
        matches: matcherOf(condition, pattern, owner),
        targetFor: (url) => targetOf(action, url, pattern(), owner.baseUrl),
      };
      const hosts = hostsOf(condition);
      if (action.type === "allowAllRequests") this.forDocuments.push(rule);
      else if (hosts) for (const host of hosts) add(this.byHost, host, rule);
      else {
        // The letters just narrow the search; matches still tests the whole pattern.
        const letters = lettersOf(condition);
        if (letters) add(this.byLetters, letters, rule);
        else this.anywhere.push(rule);
      }
    }
  }

  /** Null when none of them has a word on it. */
  decide(request: PageRequest): RuleDecision | null {
    const asked = askedBy(request);
    let strongest: Rule | undefined;
    const edits: Rule[] = [];
    for (const rule of this.rulesFor(asked)) {
      const isEdit = rule.action.type === "modifyHeaders";
      // Comparing ranks is cheap and spares the match. At equal rank the rule found first stays.
      // Edits are exempt, since several can hold at once.
      if (!isEdit && rule.rank <= (strongest?.rank ?? 0)) continue;
      // A rule that may not act, or would lead nowhere, must not become the strongest, or it would
      // hide a weaker one that does have an effect.
      if (!rule.matches(asked) || !this.mayAct(rule, asked)) continue;
      if (isEdit) edits.push(rule);
      else strongest = rule;
    }
    if (!strongest && edits.length === 0) return null;

    // The highest rank among the document rules that hold here, or 0 if there are none.
    const left = Math.max(0, ...this.ranksOf(documentsOf(request, asked)));
    const isLeft = !strongest || strongest.action.type === "allow" || strongest.rank < left;
    const decision: RuleDecision = { requestHeaders: [], responseHeaders: [] };
    if (!isLeft && strongest?.action.type === "block") return { ...decision, isRefused: true };
    const redirectUrl = isLeft ? null : strongest?.targetFor(asked.url);
    if (redirectUrl) return { ...decision, redirectUrl };
    // An edit has to outrank what leaves the request alone. A block or redirect that took effect
    // has returned by now.
    const floor = Math.max(left, strongest?.rank ?? 0);
    // Stronger edits go first because withEdits lets the first one for a header hold.
    for (const { action } of edits
      .filter(({ rank }) => rank > floor)
      .sort((one, other) => other.rank - one.rank)) {
      decision.requestHeaders.push(...(action.requestHeaders ?? []));
      decision.responseHeaders.push(...(action.responseHeaders ?? []));
    }
    return decision;
  }

  private mayAct({ action, targetFor }: Rule, { url, type, askerUrl, page }: Asked): boolean {
    const leadsOn = action.type === "redirect" || action.type === "upgradeScheme";
    // The target is null when the request is there already, which is how a redirect to itself
    // comes to an end.
    if (leadsOn && !targetFor(url)) return false;
    const isDocument = type === "main_frame" || type === "sub_frame";
    // For a picture or a script the extension needs access to the document that asks as well; a
    // document is judged by its own address.
    const concerned = isDocument || !askerUrl ? [url] : [url, askerUrl];
    return concerned.every((one) => this.owner.mayAct(action.type, one, page));
  }

  private ranksOf(documents: Asked[]): number[] {
    return this.forDocuments
      .filter(({ matches }) => documents.some(matches))
      .map(({ rank }) => rank);
  }

  /**
   * Yields candidates, not matches: a rule from here may still fail on any of its conditions.
   */
  private *rulesFor({ host, url }: Asked) {
    yield* this.anywhere;
    if (this.byLetters.size) {
      const text = url.toLowerCase();
      const all = Array.from(text, (_, index) => text.slice(index, index + lettersLength));
      for (const letters of new Set(all)) yield* this.byLetters.get(letters) ?? [];
    }
    for (const domain of domainsAround(host)) yield* this.byHost.get(domain) ?? [];
  }
}

function add(rules: Map<string, Rule[]>, key: string, rule: Rule) {
  const known = rules.get(key);
  if (known) known.push(rule);
  else rules.set(key, [rule]);
}

function askedBy({ url, method, type, documentUrl, page }: PageRequest): Asked {
  const kind = resourceTypes[type] ?? (sameTypes.includes(type) ? type : "other");
  return {
    url,
    method: method.toLowerCase(),
    host: hostOf(url),
    type: kind,
    askerHost: hostOf(documentUrl),
    askerUrl: documentUrl,
    page,
  };
}

/** Documents around what is asked for, and itself if it is one. */
function documentsOf({ type, documentUrl, isMainFrame, page }: PageRequest, asked: Asked): Asked[] {
  // A document around the request is treated as if it were fetched by GET with nobody asking, so
  // conditions on the initiator see an empty host.
  const documentAt = (url: string, kind: string): Asked => ({
    ...{ url, host: hostOf(url), type: kind, page },
    ...{ method: "get", askerHost: "", askerUrl: "" },
  });
  if (type === "page") return [asked];
  if (isMainFrame) return [documentAt(documentUrl, "main_frame")];
  const around = [documentAt(page.getURL(), "main_frame"), documentAt(documentUrl, "sub_frame")];
  // A frame that is about to load counts as a document of its own, next to the page and the
  // document that asks for it.
  return type === "document" ? [asked, ...around] : around;
}

/** Null for a rule that may hold for any. */
function hostsOf({ requestDomains, urlFilter = "" }: RuleCondition): string[] | null {
  if (requestDomains?.length) return requestDomains;
  // The host must be complete to serve as a key: "||two.test^" gives "two.test", while "||tw"
  // could go on as "two.test" or "twelve.test" and gives null, as does a host with "*".
  const [, host] = /^\|\|([^*^/|]+)[/^]/.exec(urlFilter) ?? [];
  return host ? [host.toLowerCase()] : null;
}

const lettersLength = 5;

/** The last ones of the longest text in a pattern, which few addresses share. Null for a pattern that is too short. */
function lettersOf({ urlFilter = "", regexFilter }: RuleCondition): string | null {
  // Text in a regular expression need not stand in the address as written, so such a rule is not
  // filed by letters.
  if (regexFilter !== undefined) return null;
  const [longest = ""] = urlFilter.split(/[|^*]/).sort((a, b) => b.length - a.length);
  return longest.length < lettersLength ? null : longest.slice(-lettersLength).toLowerCase();
}

function matcherOf(
  condition: RuleCondition,
  pattern: () => RegExp,
  { tabIdOf }: RuleOwnerInfo,
): (asked: Asked) => boolean {
  // Without types of its own a rule leaves the loading of the page itself alone, unless it gives
  // another list of exclusions.
  const { domainType, resourceTypes: types, excludedResourceTypes = ["main_frame"] } = condition;
  const { requestMethods: methods, excludedRequestMethods: notMethods } = condition;
  const { tabIds, excludedTabIds: notTabIds } = condition;
  // An empty list becomes null and so sets no limit, the same as a missing one.
  const [to, notTo, from, notFrom] = [
    condition.requestDomains,
    condition.excludedRequestDomains,
    condition.initiatorDomains,
    condition.excludedInitiatorDomains,
  ].map((domains) => (domains?.length ? new Set(domains) : null));
  return ({ url, method, host, type, askerHost, page }) => {
    if (types?.length ? !types.includes(type) : excludedResourceTypes.includes(type)) return false;
    if ((to && !isAmong(host, to)) || (notTo && isAmong(host, notTo))) return false;
    if ((from && !isAmong(askerHost, from)) || (notFrom && isAmong(askerHost, notFrom))) {
      return false;
    }
    // A missing list gives undefined, not false, and lets the request through; an empty one would
    // refuse each method.
    if (methods?.includes(method) === false || notMethods?.includes(method)) return false;
    // Comes after the cheaper checks, so a rule that fails on host or type does not have its
    // pattern compiled.
    if (!pattern().test(url)) return false;
    if (tabIds?.includes(tabIdOf(page)) === false || notTabIds?.includes(tabIdOf(page))) {
      return false;
    }
    return !domainType || (siteOf(host) === siteOf(askerHost)) === (domainType === "firstParty");
  };
}

/** Made when it is needed first. */
function patternOf({ urlFilter = "", regexFilter, ...condition }: RuleCondition): () => RegExp {
  // Shared by the match and the redirect. A pattern that is no valid expression throws at the
  // first use, not when the matcher is built.
  let made: RegExp | undefined;
  return () => {
    const flags = condition.isUrlFilterCaseSensitive ? "" : "i";
    made ??= new RegExp(regexFilter ?? sourceOf(urlFilter), flags);
    return made;
  };
}

/** `||` stands for the begin of a name in the host, `|` for that or the end of the address, `^` for what ends a name. */
function sourceOf(urlFilter: string): string {
  const [, start, middle = "", end] = /^(\|\|?)?(.*?)(\|)?$/s.exec(urlFilter) ?? [];
  // Escaping goes first, or it would also hit the signs put in for "^" and "*". So "two.test^"
  // becomes two\.test(?:[^\w.%-]|$), where the end of the address serves as the end of a name too.
  const text = middle
    .replace(/[.+?^${}()|[\]\\]/g, "\\$&")
    .replaceAll("\\^", "(?:[^\\w.%-]|$)")
    .replaceAll("*", ".*");
  // The part before the name cannot cross "/", "?" or "#", which keeps the search within the host,
  // and it may be missing, so the bare host fits as well.
  const before = start === "||" ? "^[a-z][\\w+.-]*://(?:[^/?#]*\\.)?" : start && "^";
  return `${before ?? ""}${text}${end ? "$" : ""}`;
}

function hostOf(url: string): string {
  return URL.parse(url)?.hostname ?? "";
}

/**
 * A host with no registrable domain, such as an IP address, is a site by itself.
 */
const siteOf = (host: string) => getDomain(host) ?? host;

/**
 * Looks up the few names around the host instead of walking the set, so a long list of domains
 * costs no more than a short one.
 */
const isAmong = (host: string, domains: ReadonlySet<string>) =>
  domainsAround(host).some((domain) => domains.has(domain));

/** "a.b.c" lies in "b.c" and "c" too. */
function domainsAround(host: string): string[] {
  const names = host.split(".");
  return names.map((_, index) => names.slice(index).join("."));
}
