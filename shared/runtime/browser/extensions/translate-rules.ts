/**
 * Sorts an extension's declarative rules by action into three forms: filter lines for blocking and
 * allowing, header changes, and redirects. Filter lines squeeze the whole condition into text
 * through filterOf, whereas the other two keep the condition as it came, along with the rule's id.
 * A rule that fits none of them is only counted. Nothing is shared between calls, and the order of
 * rules is kept within each list.
 */
interface HeaderChange {
  header: string;
  operation: "append" | "set" | "remove";
  value?: string;
}

interface RuleCondition {
  urlFilter?: string;
  regexFilter?: string;
  isUrlFilterCaseSensitive?: boolean;
  domainType?: "firstParty" | "thirdParty";
  domains?: string[];
  excludedDomains?: string[];
  initiatorDomains?: string[];
  excludedInitiatorDomains?: string[];
  requestDomains?: string[];
  excludedRequestDomains?: string[];
  resourceTypes?: string[];
  excludedResourceTypes?: string[];
}

/** By which an extension changes what web pages load, as its API has it. */
export interface DeclarativeRule {
  id: number;
  priority?: number;
  condition?: RuleCondition;
  action: {
    type: string;
    redirect?: { url?: string };
    requestHeaders?: HeaderChange[];
    responseHeaders?: HeaderChange[];
  };
}

export interface TranslatedRules {
  /** Lines as lists of ads have them. */
  abpFilters: string[];
  headerRules: {
    id: number;
    condition: RuleCondition;
    requestHeaders: HeaderChange[];
    responseHeaders: HeaderChange[];
  }[];
  redirectRules: { id: number; condition: RuleCondition; url: string }[];
  /** How many have no such form. */
  skipped: number;
}

/**
 * Several names may share one option, as csp_report and other do, so filterOf removes duplicates.
 * A name without an entry here is left out of the filter.
 */
const typeOptions: Record<string, string> = {
  csp_report: "other",
  font: "font",
  image: "image",
  main_frame: "document",
  media: "media",
  object: "object",
  other: "other",
  ping: "ping",
  script: "script",
  stylesheet: "stylesheet",
  sub_frame: "subdocument",
  websocket: "websocket",
  xmlhttprequest: "xmlhttprequest",
};

export function translateDeclarativeRules(rules: readonly DeclarativeRule[]): TranslatedRules {
  const translated: TranslatedRules = {
    abpFilters: [],
    headerRules: [],
    redirectRules: [],
    skipped: 0,
  };
  for (const { id, action, condition = {} } of rules) {
    const { type, redirect, requestHeaders = [], responseHeaders = [] } = action;
    if (type === "block") translated.abpFilters.push(filterOf(condition));
    else if (type === "allow") translated.abpFilters.push(`@@${filterOf(condition)}`);
    else if (type === "allowAllRequests") {
      // The rule's own resource types give way to main_frame, so the exception always carries the
      // option "document": "||a.test^" becomes "@@||a.test^$document".
      translated.abpFilters.push(`@@${filterOf({ ...condition, resourceTypes: ["main_frame"] })}`);
    } else if (type === "modifyHeaders") {
      translated.headerRules.push({ id, condition, requestHeaders, responseHeaders });
    } else if (type === "redirect" && redirect?.url) {
      // A redirect without a URL, or with an empty one, falls through to the skipped count.
      translated.redirectRules.push({ id, condition, url: redirect.url });
    } else translated.skipped++;
  }
  return translated;
}

/**
 * Third-party scripts and images from "||ads.test^" give "||ads.test^$script,image,third-party". A
 * condition with nothing set gives "*", which matches any address.
 */
function filterOf(condition: RuleCondition): string {
  const { regexFilter, urlFilter = "*", domainType } = condition;
  // The older names domains and excludedDomains count only where the newer field is absent; the
  // two are never merged. Even an empty newer list wins. Sites a.test without b.a.test become
  // "domain=a.test|~b.a.test".
  const initiators = [
    ...(condition.initiatorDomains ?? condition.domains ?? []),
    ...(condition.excludedInitiatorDomains ?? condition.excludedDomains ?? []).map(not),
  ];
  const targets = [
    ...(condition.requestDomains ?? []),
    ...(condition.excludedRequestDomains ?? []).map(not),
  ];
  const types = (names: string[] = []) => names.flatMap((name) => typeOptions[name] ?? []);
  const options = [
    ...new Set([
      ...types(condition.resourceTypes),
      ...types(condition.excludedResourceTypes).map(not),
    ]),
    ...(domainType ? [domainType === "thirdParty" ? "third-party" : "~third-party"] : []),
    ...(condition.isUrlFilterCaseSensitive ? ["match-case"] : []),
    ...(initiators.length ? [`domain=${initiators.join("|")}`] : []),
    ...(targets.length ? [`to=${targets.join("|")}`] : []),
  ];
  // A regular expression takes precedence over urlFilter, and the slashes mark it as one.
  const pattern = regexFilter ? `/${regexFilter}/` : urlFilter;
  return options.length ? `${pattern}$${options.join(",")}` : pattern;
}

const not = (name: string) => `~${name}`;
