import { translate } from "../../../locale/i18n.ts";
import type { SqlRow } from "../../../sync/engine.ts";
import { toolDisplayName } from "../../../tools/tool-labels.ts";
import {
  DEFAULT_TOOL_POLICIES,
  type DefaultPolicyName,
  decisiveRule,
  type PolicyDecision,
  type PolicyRule,
  parseConditions,
  ruleKey,
  strictness,
} from "../../../types/tool-policy.ts";
import { summarizeConditions } from "./conditions.ts";
import { defaultRuleLabels } from "./default-rule-labels.ts";
import { coversAllOf, type EffectiveRule } from "./effective-rules.ts";

export interface ToolPolicyRow extends SqlRow {
  id: string;
  tool_id: string;
  conditions: string | null;
  policy: PolicyDecision;
}

/**
 * Makes rules into what is listed, in one language and with the names that things have right now. The same row
 * always gives the same object, so a change of one rule draws no other.
 */
export class RuleTexts {
  readonly builtIn: readonly EffectiveRule[];
  private readonly builtInLabels: ReadonlyMap<string, string>;
  private readonly ofRows = new WeakMap<ToolPolicyRow, EffectiveRule>();
  private readonly ofTools = new Map<string, EffectiveRule>();
  /** Built-in rules that have given way. */
  private readonly changed = new Map<string, EffectiveRule>();

  constructor(private readonly names: ReadonlyMap<string, string>) {
    const policies = Object.entries(DEFAULT_TOOL_POLICIES) as [DefaultPolicyName, PolicyRule][];
    this.builtIn = policies.map(([name, rule]) =>
      this.describe(rule, null, translate(defaultRuleLabels[name])),
    );
    this.builtInLabels = new Map(this.builtIn.map(({ key, label }) => [key, label]));
  }

  stored(row: ToolPolicyRow): EffectiveRule {
    const known = this.ofRows.get(row);
    if (known) return known;
    const conditions = parseConditions(row.conditions);
    const rule = this.describe({ toolId: row.tool_id, conditions, policy: row.policy }, row.id);
    this.ofRows.set(row, rule);
    return rule;
  }

  /**
   * A built-in rule as it holds beside the stored ones. Of those that cover all its calls it gives way to a stricter one,
   * and to a milder one that names as much, such as "Action is one of move, delete".
   */
  current(rule: EffectiveRule, stored: readonly EffectiveRule[]): EffectiveRule {
    const own = decisiveRule(stored.filter((other) => coversAllOf(other, rule)));
    if (!own) return rule;
    const excess = strictness[own.policy] - strictness[rule.policy];
    const isNamed = own.conditions?.length === rule.conditions?.length;
    if (excess === 0 || (excess < 0 && !isNamed)) return rule;
    const name = `${own.policy} ${rule.key}`;
    const known = this.changed.get(name) ?? { ...rule, policy: own.policy };
    this.changed.set(name, known);
    return known;
  }

  /** For a tool without any rule, whose calls all run. */
  bareTool(toolId: string): EffectiveRule {
    const known = this.ofTools.get(toolId);
    if (known) return known;
    const rule = this.describe({ toolId, conditions: null, policy: "allow" }, null);
    this.ofTools.set(toolId, rule);
    return rule;
  }

  private describe(rule: PolicyRule, id: string | null, label?: string): EffectiveRule {
    const { toolId, conditions } = rule;
    const key = ruleKey(rule);
    return {
      ...rule,
      id,
      key,
      label: label ?? this.builtInLabels.get(key) ?? toolDisplayName(toolId),
      conditionsSummary: summarizeConditions(toolId, conditions, this.names),
    };
  }
}
