/*
 * Merges the request rules of the running extensions into one function that is handed to
 * setRequestRule. Adding or removing an extension, or a call that updates rules, builds that
 * function anew from the matchers at hand, and null takes its place when there are none. For a
 * request it asks each matcher: one refusal is enough, then the first redirect counts, then the
 * header edits of all are joined in the order of the map.
 */
import type { PageRequest, RequestDecision } from "../../desktop/contract.ts";
import type { RuntimeOptions, RuntimeTabs } from "../contract.ts";
import type { HeaderEdit } from "./declarative-rule.ts";
import { ExtensionRules } from "./extension-rules.ts";
import { withEdits } from "./rule-changes.ts";
import type { RuleMatcher } from "./rule-matcher.ts";
import type { RunningExtension } from "./running-extension.ts";

/** By which extensions refuse what pages of the partition load, lead it elsewhere or change its headers. */
export class RequestRules {
  private readonly extensions = new Map<string, ExtensionRules>();

  constructor(
    private readonly setRequestRule: RuntimeOptions["setRequestRule"],
    private readonly tabs: RuntimeTabs,
  ) {}

  async add(extension: RunningExtension) {
    const rules = new ExtensionRules(extension, this.tabs);
    this.extensions.set(extension.id, rules);
    // apply reads the matcher of that moment, so it has to wait for this.
    await rules.begin();
    this.apply();
  }

  remove(extensionId: string) {
    if (this.extensions.delete(extensionId)) this.apply();
  }

  async call({ id }: RunningExtension, method: string, input: unknown): Promise<unknown> {
    const answer = await this.extensions.get(id)?.call(method, input);
    // The matcher may be another one after an update, and the function in use still holds the old
    // list.
    if (method.startsWith("update")) this.apply();
    return answer;
  }

  private apply() {
    const matchers = [...this.extensions.values()].flatMap(({ matcher }) => matcher ?? []);
    this.setRequestRule(matchers.length ? (request) => decide(matchers, request) : null);
  }
}

/** The browser adds them where they are missing. */
const ownHeaders = ["referer", "user-agent", "accept-language"];

/**
 * Removing "Referer" becomes a set, so the key stays in the map and the browser does not fill it
 * in.
 */
function emptied(edit: HeaderEdit): HeaderEdit {
  const isOwn = edit.operation === "remove" && ownHeaders.includes(edit.header.toLowerCase());
  return isOwn ? { header: edit.header, operation: "set", value: "" } : edit;
}

function decide(matchers: RuleMatcher[], request: PageRequest): RequestDecision {
  const decisions = matchers.flatMap((matcher) => matcher.decide(request) ?? []);
  if (decisions.some(({ isRefused }) => isRefused)) return true;
  const redirectUrl = decisions.find((one) => one.redirectUrl)?.redirectUrl;
  if (redirectUrl) return { redirectUrl };
  const asked = decisions.flatMap(({ requestHeaders }) => requestHeaders);
  const answered = decisions.flatMap(({ responseHeaders }) => responseHeaders);
  if (asked.length + answered.length === 0) return false;
  // A count of 0 spreads to nothing, so that key is left out.
  return {
    ...(asked.length && {
      changeHeaders: (headers) => withEdits(headers, asked.map(emptied), ", "),
    }),
    ...(answered.length && { changeAnswer: (headers) => withEdits(headers, answered, "\n") }),
  };
}
