import { action, compareStructural, computed, observableRef } from "mobx";
import { selectToolPolicies } from "../../../sync/queries/spaces.ts";
import {
  conditionsKey,
  isConditionsJsonValid,
  type PolicyDecision,
  parseConditions,
  ruleKey,
} from "../../../types/tool-policy.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { SpaceRows } from "../../ground/sync/space-rows.ts";
import { ConditionDraft, type ConditionOption, type NamedValues } from "./condition-draft.ts";
import { type Conditions, summarizeConditions } from "./conditions.ts";
import {
  type EffectiveRule,
  groupedRules,
  listedRules,
  matchingRules,
  type RuleGroup,
} from "./effective-rules.ts";
import { RuleTexts, type ToolPolicyRow } from "./rule-texts.ts";
import { SettingRows } from "./setting-rows.ts";

/** A rule that is being made. Without a tool it can't be saved yet. */
export interface NewRule {
  toolId: string;
  policy: PolicyDecision;
  conditions: Conditions;
}

const containerTypes: readonly unknown[] = ["app", "storage", "mount"];

/**
 * The rules of the agent's tools in the open space. A stored rule stands in the place of the built-in one with
 * the same tool and conditions; who deletes it has that one back.
 */
export class ToolPolicyStore {
  @observableRef accessor filter = "";
  @observableRef accessor newRule: NewRule | null = null;
  /** The conditions that are being edited; only one rule's can be. */
  @observableRef accessor conditionDraft: ConditionDraft | null = null;

  private readonly stored: SpaceRows<ToolPolicyRow>;
  private readonly written: SettingRows;

  constructor(private readonly runtime: AppRuntime) {
    this.stored = new SpaceRows(runtime, selectToolPolicies);
    this.written = new SettingRows(runtime, "tool_policies");
  }

  close() {
    this.stored.close();
  }

  /** All that is listed without a filter. */
  @computed get rules(): readonly EffectiveRule[] {
    const { texts } = this;
    const keys = new Set<string>();
    const stored = this.policies.map((row) => {
      const rule = texts.stored(row);
      // Two devices may have stored the same rule at once.
      if (keys.has(rule.key)) return { ...rule, key: row.id };
      keys.add(rule.key);
      return rule;
    });
    const builtIn = texts.builtIn
      .filter(({ key }) => !keys.has(key))
      .map((rule) => texts.current(rule, stored));
    return listedRules([...stored, ...builtIn], (toolId) => texts.bareTool(toolId));
  }

  @computed get groups(): readonly RuleGroup[] {
    return groupedRules(matchingRules(this.rules, this.filter));
  }

  /** What conditions can name. */
  @computed({ equals: compareStructural }) get namedValues(): NamedValues {
    const { automations, computerSettings, databases, drive } = this.runtime;
    const containers = drive.data.activeRawRows.filter(({ type }) => containerTypes.includes(type));
    return {
      computers: computerSettings.displayComputers.map(({ id, label, platform }) =>
        option(id, label || platform),
      ),
      containers: containers.map(({ id, name, type }) => option(id, name || type)),
      automations: automations.rows.map(({ id, name }) => option(id, name)),
      databases: databases.rows.rows
        .filter(({ deleted_at }) => deleted_at === null)
        .map(({ id, name }) => option(id, name)),
    };
  }

  get newConditionsSummary(): string {
    const { toolId = "", conditions = null } = this.newRule ?? {};
    return summarizeConditions(toolId, conditions, this.names);
  }

  @action setFilter(text: string) {
    this.filter = text;
  }

  @action startCreating() {
    this.newRule = { toolId: "", policy: "ask", conditions: null };
  }

  @action cancelCreating() {
    this.newRule = null;
  }

  /** The conditions of another tool could never hold for this one. */
  setNewTool(toolId: string) {
    this.changeNewRule({ toolId, conditions: null });
  }

  @action changeNewRule(values: Partial<NewRule>) {
    if (this.newRule) this.newRule = { ...this.newRule, ...values };
  }

  async saveNewRule(): Promise<void> {
    const { newRule } = this;
    if (!newRule?.toolId) return;
    this.cancelCreating();
    await this.setPolicy(newRule, newRule.policy);
  }

  @action editConditions(owner: string, toolId: string, conditions: Conditions) {
    this.conditionDraft = new ConditionDraft(owner, toolId, conditions, () => this.namedValues);
  }

  @action closeConditions() {
    this.conditionDraft = null;
  }

  /** Has this policy hold for the calls that a rule covers. */
  async setPolicy(
    {
      toolId,
      conditions,
      id,
    }: Pick<EffectiveRule, "toolId" | "conditions"> & { id?: string | null },
    policy: PolicyDecision,
  ): Promise<void> {
    if (!this.runtime.space.currentSpaceId) return;
    const key = ruleKey({ toolId, conditions });
    const row = this.policies.find(
      ({ tool_id, conditions }) =>
        ruleKey({ toolId: tool_id, conditions: parseConditions(conditions) }) === key,
    );
    const identity = { tool_id: toolId, conditions: conditions && JSON.stringify(conditions) };
    await this.written.set(key, id ?? row?.id, { policy }, identity);
  }

  /** A stored rule without conditions left goes. A built-in one stays, beside the new rule. */
  async applyConditions(rule: EffectiveRule, conditions: Conditions): Promise<void> {
    if (conditionsKey(conditions) === conditionsKey(rule.conditions)) return;
    if (!rule.id)
      return conditions ? this.setPolicy({ ...rule, conditions }, rule.policy) : undefined;
    if (!conditions) return this.removeRule(rule.id);
    const values = { conditions: JSON.stringify(conditions) };
    await this.runtime.db.update("tool_policies", values, "id = ?", [rule.id]);
  }

  async removeRule(rowId: string): Promise<void> {
    await this.runtime.db.delete("tool_policies", "id = ?", [rowId]);
  }

  /** Without those that can't be read, since they would cover more calls than they were meant for. */
  @computed private get policies(): readonly ToolPolicyRow[] {
    return this.stored.rows.filter(
      ({ tool_id, conditions }) => tool_id !== null && isConditionsJsonValid(conditions),
    );
  }

  @computed private get texts(): RuleTexts {
    return new RuleTexts(this.names);
  }

  @computed private get names(): ReadonlyMap<string, string> {
    const options = Object.values(this.namedValues).flat();
    return new Map(options.map(({ value, label }) => [value, label]));
  }
}

function option(id: unknown, name: unknown): ConditionOption {
  return { value: String(id), label: String(name ?? "") };
}
