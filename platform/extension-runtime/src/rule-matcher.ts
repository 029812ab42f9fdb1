import { getDomain } from "tldts";
import type { PageRequest } from "../../desktop/contract.ts";

/** As `chrome.declarativeNetRequest` has it. */
export interface DeclarativeRule {
  id: number;
  priority?: number;
  condition?: RuleCondition;
  action: { type: string };
}

interface RuleCondition {
  urlFilter?: string;
  regexFilter?: string;
  isUrlFilterCaseSensitive?: boolean;
  domainType?: "firstParty" | "thirdParty";
  initiatorDomains?: string[];
  excludedInitiatorDomains?: string[];
  requestDomains?: string[];
  excludedRequestDomains?: string[];
  resourceTypes?: string[];
  excludedResourceTypes?: string[];
}

/** The others say something of a request that nobody knows here, so their rules hold for none. */
const knownConditions: Record<keyof RuleCondition, true> = {
  urlFilter: true,
  regexFilter: true,
  isUrlFilterCaseSensitive: true,
  domainType: true,
  initiatorDomains: true,
  excludedInitiatorDomains: true,
  requestDomains: true,
  excludedRequestDomains: true,
  resourceTypes: true,
  excludedResourceTypes: true,
};

/** Among rules of the same priority the later one wins. */
const actions = ["block", "allowAllRequests", "allow"];

/** Chromium's words in those of the API. */
const resourceTypes: Record<string, string> = {
  document: "sub_frame",
  xhr: "xmlhttprequest",
  fetch: "xmlhttprequest",
  eventsource: "xmlhttprequest",
  cspviolationreport: "csp_report",
};
const sameTypes = ["stylesheet", "image", "media", "font", "script", "ping", "websocket"];

interface Asked {
  url: string;
  host: string;
  type: string;
  /** Of the document that asks. */
  askerHost: string;
}

interface Rule {
  /** Higher ones win. */
  rank: number;
  isBlock: boolean;
  matches(asked: Asked): boolean;
}

/** Which requests the rules of an extension refuse. There may be many thousands, most of them for a few hosts. */
export class RuleMatcher {
  private readonly byHost = new Map<string, Rule[]>();
  private readonly anywhere: Rule[] = [];
  /** They leave alone whatever the documents ask for that they name. */
  private readonly forDocuments: Rule[] = [];

  constructor(rules: readonly DeclarativeRule[]) {
    for (const { action, priority = 1, condition = {} } of rules) {
      const strength = actions.indexOf(action.type);
      const isKnown = Object.keys(condition).every((name) => Object.hasOwn(knownConditions, name));
      if (strength < 0 || !isKnown) continue;
      const rule = {
        rank: priority * actions.length + strength,
        isBlock: action.type === "block",
        matches: matcherOf(condition),
      };
      const hosts = hostsOf(condition);
      if (action.type === "allowAllRequests") this.forDocuments.push(rule);
      else if (!hosts) this.anywhere.push(rule);
      else for (const host of hosts) this.addFor(host, rule);
    }
  }

  refuses({ url, type, documentUrl, isMainFrame, page }: PageRequest): boolean {
    const kind = resourceTypes[type] ?? (sameTypes.includes(type) ? type : "other");
    const asked = { url, host: hostOf(url), type: kind, askerHost: hostOf(documentUrl) };
    let strongest: Rule | undefined;
    for (const rule of this.rulesFor(asked.host)) {
      if (rule.rank > (strongest?.rank ?? 0) && rule.matches(asked)) strongest = rule;
    }
    if (!strongest?.isBlock) return false;
    const { rank } = strongest;
    const documents = isMainFrame
      ? [documentAt(documentUrl, "main_frame")]
      : [documentAt(page.getURL(), "main_frame"), documentAt(documentUrl, "sub_frame")];
    return !this.forDocuments.some(
      (rule) => rule.rank > rank && documents.some((document) => rule.matches(document)),
    );
  }

  private *rulesFor(host: string) {
    yield* this.anywhere;
    for (const domain of domainsAround(host)) yield* this.byHost.get(domain) ?? [];
  }

  private addFor(host: string, rule: Rule) {
    const known = this.byHost.get(host);
    if (known) known.push(rule);
    else this.byHost.set(host, [rule]);
  }
}

/** Null for a rule that may hold for any. */
function hostsOf({ requestDomains, urlFilter = "" }: RuleCondition): string[] | null {
  if (requestDomains?.length) return requestDomains;
  const [, host] = /^\|\|([^*^/|]+)[/^]/.exec(urlFilter) ?? [];
  return host ? [host.toLowerCase()] : null;
}

function matcherOf(condition: RuleCondition): (asked: Asked) => boolean {
  const { domainType, resourceTypes: types, excludedResourceTypes = ["main_frame"] } = condition;
  const [to, notTo, from, notFrom] = [
    condition.requestDomains,
    condition.excludedRequestDomains,
    condition.initiatorDomains,
    condition.excludedInitiatorDomains,
  ].map((domains) => (domains?.length ? new Set(domains) : null));
  let pattern: RegExp | undefined;
  return ({ url, host, type, askerHost }) => {
    if (types?.length ? !types.includes(type) : excludedResourceTypes.includes(type)) return false;
    if ((to && !isAmong(host, to)) || (notTo && isAmong(host, notTo))) return false;
    if ((from && !isAmong(askerHost, from)) || (notFrom && isAmong(askerHost, notFrom))) {
      return false;
    }
    pattern ??= patternOf(condition);
    if (!pattern.test(url)) return false;
    return !domainType || (siteOf(host) === siteOf(askerHost)) === (domainType === "firstParty");
  };
}

function patternOf({ urlFilter = "", regexFilter, ...condition }: RuleCondition): RegExp {
  const flags = condition.isUrlFilterCaseSensitive ? "" : "i";
  try {
    return new RegExp(regexFilter ?? sourceOf(urlFilter), flags);
  } catch {
    return /(?!)/;
  }
}

/** `||` stands for the begin of a name in the host, `|` for that or the end of the address, `^` for what ends a name. */
function sourceOf(urlFilter: string): string {
  const [, start, middle = "", end] = /^(\|\|?)?(.*?)(\|)?$/s.exec(urlFilter) ?? [];
  const text = middle
    .replace(/[.+?^${}()|[\]\\]/g, "\\$&")
    .replaceAll("\\^", "(?:[^\\w.%-]|$)")
    .replaceAll("*", ".*");
  const before = start === "||" ? "^[a-z][\\w+.-]*://(?:[^/?#]*\\.)?" : start && "^";
  return `${before ?? ""}${text}${end ? "$" : ""}`;
}

function documentAt(url: string, type: string): Asked {
  return { url, host: hostOf(url), type, askerHost: "" };
}

function hostOf(url: string): string {
  return URL.parse(url)?.hostname ?? "";
}

const siteOf = (host: string) => getDomain(host) ?? host;

const isAmong = (host: string, domains: ReadonlySet<string>) =>
  domainsAround(host).some((domain) => domains.has(domain));

/** "a.b.c" lies in "b.c" and "c" too. */
function domainsAround(host: string): string[] {
  const names = host.split(".");
  return names.map((_, index) => names.slice(index).join("."));
}
