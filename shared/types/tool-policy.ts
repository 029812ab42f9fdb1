import { parseJson } from "../json.ts";

export type PolicyDecision = "allow" | "ask" | "block";

export type ConditionOperator =
  "eq" | "contains" | "startsWith" | "endsWith" | "matches" | "gt" | "lt" | "gte" | "lte" | "oneOf";

/** One condition on the input of a call. */
export interface PolicyCondition {
  field: string;
  op: ConditionOperator;
  /** Always a text, also for numbers. */
  value: string;
}

/** What happens to the calls of a tool for which all conditions hold; without any, to all its calls. */
export interface PolicyRule {
  toolId: string;
  conditions: readonly PolicyCondition[] | null;
  policy: PolicyDecision;
}

/** What is counted in each reply. Views list them in this order. */
export const aiLimitCounters = [
  "files_modified",
  "files_deleted",
  "browser_actions",
  "tool_calls",
] as const;

export type AiLimitCounter = (typeof aiLimitCounters)[number];

/** The rules of a space that has stored none. Their order is that of the lists. */
export const DEFAULT_TOOL_POLICIES = {
  modeSwitch: rule("mode_request", "ask"),
  terminal: rule("terminal", "allow"),
  cloudTerminal: rule("terminal", "allow", where("computerKind", "eq", "cloud")),
  readTerminal: rule("terminal", "allow", action("read")),
  awaitTerminal: rule("terminal", "allow", action("wait")),
  terminalStats: rule("terminal", "allow", action("stats")),
  forcePushRun: rule("terminal", "block", where("command", "startsWith", "git push --force")),
  pushRun: rule("terminal", "ask", where("command", "startsWith", "git push")),
  sudoRun: rule("terminal", "ask", where("command", "startsWith", "sudo")),
  forcePushTyped: rule("terminal", "block", where("input", "startsWith", "git push --force")),
  pushTyped: rule("terminal", "ask", where("input", "startsWith", "git push")),
  sudoTyped: rule("terminal", "ask", where("input", "startsWith", "sudo")),
  browse: rule("browser", "allow", action("nav")),
  writeFiles: rule("fs", "allow", action("write")),
  writeEnvironment: rule("fs", "block", action("write"), where("path", "matches", ".env*")),
  writeSshKeys: rule("fs", "block", action("write"), where("path", "matches", ".ssh/*")),
  writeCertificates: rule("fs", "block", action("write"), where("path", "matches", "*.pem")),
  writePrivateKeys: rule("fs", "block", action("write"), where("path", "matches", "*.key")),
  moveFiles: rule("fs", "allow", action("move")),
  deleteFiles: rule("fs", "ask", action("delete")),
  emergencyRemove: rule("computer", "ask", action("emergency_remove_path")),
  publishApp: rule("appdev", "ask", action("publish")),
  deleteApp: rule("app", "ask", action("delete")),
  appVisibility: rule("appdev", "ask", action("visibility")),
  disableAutomation: rule("automation", "allow", action("disable")),
  enableAutomation: rule("automation", "allow", action("enable")),
  updateAutomation: rule("automation", "ask", action("update")),
  deleteAutomation: rule("automation", "ask", action("delete")),
  runAutomation: rule("automation", "ask", action("run")),
  lowRiskSql: rule("db", "allow", action("exec"), where("sqlRisk", "eq", "low")),
  runSql: rule("db", "ask", action("exec")),
  deleteDatabase: rule("db", "ask", action("delete")),
  resetCredentials: rule("db", "ask", action("rotate_credentials")),
  deleteSecret: rule("secret", "ask", action("delete")),
  revokeApiKey: rule("api_key", "ask", action("revoke")),
  deleteSkill: rule("skill", "ask", action("delete")),
  deleteThread: rule("thread", "ask", action("delete")),
} satisfies Record<string, PolicyRule>;

export type DefaultPolicyName = keyof typeof DEFAULT_TOOL_POLICIES;

function rule(
  toolId: string,
  policy: PolicyDecision,
  ...conditions: PolicyCondition[]
): PolicyRule {
  return { toolId, policy, conditions: conditions.length > 0 ? conditions : null };
}

function where(field: string, op: ConditionOperator, value: string): PolicyCondition {
  return { field, op, value };
}

function action(name: string): PolicyCondition {
  return where("action", "eq", name);
}

export const strictness: Record<PolicyDecision, number> = { allow: 0, ask: 1, block: 2 };

/** The same for the same conditions in any order. */
export function conditionsKey(conditions: PolicyRule["conditions"]): string {
  const texts = (conditions ?? []).map(({ field, op, value }) => `${field}|${op}|${value}`);
  return JSON.stringify(texts.sort());
}

/** Two rules with the same key are one rule. A stored one then stands in the place of the built-in one. */
export function ruleKey({ toolId, conditions }: Omit<PolicyRule, "policy">): string {
  return `${toolId}|${conditionsKey(conditions)}`;
}

/** Among rules that cover the same calls, the one with the most conditions decides; among equals the stricter. */
export function decisiveRule<Rule extends PolicyRule>(rules: readonly Rule[]): Rule | undefined {
  const weight = ({ conditions, policy }: Rule) =>
    (conditions?.length ?? 0) * 3 + strictness[policy];
  return rules.toSorted((a, b) => weight(b) - weight(a))[0];
}

/** The conditions of a stored rule; null also for a text that holds none. */
export function parseConditions(text: string | null): PolicyCondition[] | null {
  const conditions = parseJson(text);
  return Array.isArray(conditions) ? conditions : null;
}

/** A rule whose conditions can't be read would cover more calls than its author meant. */
export function isConditionsJsonValid(text: string | null): boolean {
  return !text || parseConditions(text) !== null;
}
