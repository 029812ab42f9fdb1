import {
  type DeclarativeRule,
  type TranslatedRules,
  translateDeclarativeRules,
} from "./translate-rules.ts";

interface RuleChanges {
  addRules?: readonly DeclarativeRule[];
  removeRuleIds?: readonly number[];
}

/** The rules for requests that extensions have set while they ran, by the ids of their rows. */
export class ExtensionRulesStore {
  private readonly rules = new Map<string, ReadonlyMap<number, DeclarativeRule>>();

  getDynamicRules(appId: string): DeclarativeRule[] {
    return [...(this.rules.get(appId)?.values() ?? [])];
  }

  /** A rule takes the place of the one that has its id. Answers all of the extension's, for the shell. */
  updateDynamicRules(
    appId: string,
    { addRules = [], removeRuleIds = [] }: RuleChanges,
  ): TranslatedRules {
    const rules = new Map(this.rules.get(appId));
    for (const id of removeRuleIds) rules.delete(id);
    for (const rule of addRules) rules.set(rule.id, rule);
    if (rules.size > 0) this.rules.set(appId, rules);
    else this.rules.delete(appId);
    return translateDeclarativeRules([...rules.values()]);
  }
}
