/** As `chrome.declarativeNetRequest` has it. */
export interface DeclarativeRule {
  id: number;
  priority?: number;
  condition?: RuleCondition;
  action: RuleAction;
}

/**
 * A name added here must go into knownConditions too, or faultOf would turn down the rules that
 * use it. The type of that record makes leaving it out a compile error.
 */
export interface RuleCondition {
  urlFilter?: string;
  regexFilter?: string;
  isUrlFilterCaseSensitive?: boolean;
  domainType?: "firstParty" | "thirdParty";
  initiatorDomains?: string[];
  excludedInitiatorDomains?: string[];
  requestDomains?: string[];
  excludedRequestDomains?: string[];
  requestMethods?: string[];
  excludedRequestMethods?: string[];
  resourceTypes?: string[];
  excludedResourceTypes?: string[];
  tabIds?: number[];
  excludedTabIds?: number[];
}

export interface RuleAction {
  type: string;
  redirect?: RuleRedirect;
  requestHeaders?: HeaderEdit[];
  responseHeaders?: HeaderEdit[];
}

/** Where a request is led instead. A rule names one of these. */
export interface RuleRedirect {
  url?: string;
  extensionPath?: string;
  regexSubstitution?: string;
  transform?: UrlTransform;
}

export interface UrlTransform {
  scheme?: string;
  username?: string;
  password?: string;
  host?: string;
  port?: string;
  path?: string;
  query?: string;
  queryTransform?: {
    removeParams?: string[];
    addOrReplaceParams?: { key: string; value: string; replaceOnly?: boolean }[];
  };
  fragment?: string;
}

export interface HeaderEdit {
  header: string;
  operation: string;
  value?: string;
}

/** All other conditions say something of a request that nobody knows here. */
const knownConditions: Record<keyof RuleCondition, true> = {
  urlFilter: true,
  regexFilter: true,
  isUrlFilterCaseSensitive: true,
  domainType: true,
  initiatorDomains: true,
  excludedInitiatorDomains: true,
  requestDomains: true,
  excludedRequestDomains: true,
  requestMethods: true,
  excludedRequestMethods: true,
  resourceTypes: true,
  excludedResourceTypes: true,
  tabIds: true,
  excludedTabIds: true,
};

/** Among rules of the same priority the later one wins. */
export const ruleActions = [
  "modifyHeaders",
  "redirect",
  "upgradeScheme",
  "block",
  "allowAllRequests",
  "allow",
];

/** The browser writes them itself, after everybody has been asked. */
const fixedHeader =
  /^(accept-encoding|connection|content-length|cookie2?|host|keep-alive|sec-fetch-.*|te|trailer|transfer-encoding|upgrade)$/i;

/** They are kept before anybody is asked. */
const keptHeader = /^set-cookie$/i;

/** Why a rule can't hold here, or null. */
export function faultOf({ id, action, condition = {} }: DeclarativeRule): string | null {
  const fault = (text: string) => `Rule with id ${id} ${text}`;
  // A rule without any action is turned down here too, so the lines below can take the action
  // apart.
  if (!ruleActions.includes(action?.type)) {
    return fault(`has the action "${action?.type}", which is not available`);
  }
  // Looks at own names only, so that a condition called "toString" isn't taken for a known one.
  // One unknown condition is enough to refuse the rule, since holding it without that condition
  // would change which requests it matches.
  const unknown = Object.keys(condition).find((name) => !Object.hasOwn(knownConditions, name));
  if (unknown) return fault(`has the condition "${unknown}", which is not available`);
  if (condition.regexFilter !== undefined && !isRegex(condition.regexFilter)) {
    return fault("has an invalid regexFilter");
  }
  const { redirect = {}, requestHeaders = [], responseHeaders = [] } = action;
  const { url, extensionPath, regexSubstitution, transform } = redirect;
  const target = url ?? extensionPath ?? regexSubstitution ?? transform;
  // Something has to follow the slashes, and the scheme is limited: a "data:" address is refused.
  // A redirect by path, substitution or transform has no url and so passes this test.
  const isWrongUrl = url !== undefined && !/^(https?|chrome-extension):\/\/./i.test(url);
  if (action.type === "redirect" && (target === undefined || isWrongUrl)) {
    return fault("redirects to no address that a page can be led to");
  }
  // Lists that are there but empty count as no edits.
  const hasEdits = requestHeaders.length + responseHeaders.length > 0;
  if (action.type === "modifyHeaders" && !hasEdits) return fault("names no headers");
  // What is refused depends on the direction: "Sec-Fetch-Mode" may not be changed in a request,
  // whereas in a response only "Set-Cookie" is held back. Request headers are looked at first, and
  // the fault names just the first one found.
  const wrong =
    requestHeaders.find(({ header }) => fixedHeader.test(header)) ??
    responseHeaders.find(({ header }) => keptHeader.test(header));
  return wrong ? fault(`changes the header "${wrong.header}", which is not available`) : null;
}

/**
 * Compiles the text without flags and throws the result away, as only whether JavaScript accepts
 * the syntax counts.
 */
export function isRegex(text: string): boolean {
  try {
    new RegExp(text);
    return true;
  } catch {
    return false;
  }
}
