import type { JsonRecord } from "#shared/types/chat.ts";
import type { PolicyCondition, PolicyDecision } from "#shared/types/tool-policy.ts";
import { canMeet, decidingRule } from "../../../ai-safety/deciding-rule.ts";
import { namesOfComputerFacts } from "./computer-facts.ts";
import type { CallContext, Tool, ToolAction } from "./tool.ts";

export interface NewRule {
  toolId: string;
  policy: PolicyDecision;
  conditions: readonly PolicyCondition[];
}

interface Thing {
  id: string;
  /** Counts as well where a rule asks or blocks. */
  name?: string | null;
}

/** Why no call could meet a rule, which people would rely on all the same. */
export function obstacleTo(rule: NewRule, call: CallContext): string | null {
  const tool = call.tools.find(({ name }) => name === rule.toolId);
  if (!tool) {
    const known = call.tools.map(({ name }) => name).join(", ");
    return `There is no tool "${rule.toolId}", only these: ${known}. An action of it is named by a condition.`;
  }
  return obstacleInFields(rule, tool) ?? obstacleInValues(rule, call);
}

/** With the ids of what it calls by a name: the rule shall hold as well once that has another one. */
export function withIds(rule: NewRule, call: CallContext): NewRule {
  const conditions = rule.conditions.map((one) => {
    const value = one.value.toLowerCase();
    const things = (one.op === "eq" && thingsFor(one.field, call)) || [];
    const [thing, ...others] = things.filter(
      ({ id, name }) => id === one.value || name?.toLowerCase() === value,
    );
    return thing && others.length === 0 ? { ...one, value: thing.id } : one;
  });
  return { ...rule, conditions };
}

function obstacleInFields({ toolId, policy, conditions }: NewRule, tool: Tool): string | null {
  const ofAction = conditions.filter(({ field }) => field === "action");
  const others = conditions.filter(({ field }) => field !== "action");
  const actions = Object.entries(tool.actions).filter(([action]) =>
    decidingRule([{ toolId, policy, conditions: ofAction }], [], toolId, { action }),
  );
  if (actions.length === 0) {
    const known = Object.keys(tool.actions).filter(Boolean).join(", ");
    return `"${toolId}" has no such action, only these: ${known || "none"}.`;
  }
  const fields = actions.map(([, action]) => fieldsOf(toolId, action, policy));
  if (fields.some((known) => others.every((one) => canMeet(one, known, policy)))) return null;
  const known = [...new Set(fields.flat())].join(", ");
  return `No such call of "${toolId}" has all of these fields. There are these: ${known || "none"}.`;
}

/** What rules can look at in such a call: its input, and what the service tells of it. */
function fieldsOf(
  toolId: string,
  { facts, input, isOnDevice, permission }: ToolAction,
  policy: PolicyDecision,
): string[] {
  const ofDevice = permission ? ["computerKind"] : [];
  const ofPlace = isOnDevice ? ofDevice : namesOfComputerFacts(toolId, input, policy);
  return [...Object.keys(input), ...ofPlace, ...Object.keys(facts ?? {})];
}

/** A condition that names a thing has to name one that there is. */
function obstacleInValues({ toolId, policy, conditions }: NewRule, call: CallContext) {
  for (const condition of conditions) {
    const { field, value } = condition;
    const things = thingsFor(field, call);
    const isThere = things?.some(({ id, name }) => {
      const fields: JsonRecord = { [field]: id, reached: [id, name].filter(Boolean) };
      return decidingRule([{ toolId, policy, conditions: [condition] }], [], toolId, fields);
    });
    if (!things || isThere) continue;
    const known = things.map(({ id, name }) => (name ? `${id} (${JSON.stringify(name)})` : id));
    return `"${value}" fits no ${field}. There are these: ${known.join(", ") || "none"}.`;
  }
  return null;
}

/** All that a field can hold. Null for one that holds anything. */
function thingsFor(field: string, { message, service }: CallContext): Thing[] | null {
  const inSpace = (sql: string) =>
    service.database.all(sql, [message.spaceId]) as unknown as Thing[];
  switch (field) {
    case "appId":
      return inSpace(`${selectItems} AND type = 'app'`);
    case "appName":
      return inSpace(
        "SELECT name AS id FROM drive_items WHERE space_id = ? AND type = 'app' AND deleted_at IS NULL",
      );
    case "computerId":
      return inSpace(
        "SELECT computer_id AS id, label AS name FROM computer_space_memberships WHERE space_id = ?",
      );
    case "computerKind":
      return [{ id: "cloud" }, { id: "device" }];
    case "container_drive_item_id":
    case "itemId":
      return inSpace(`${selectItems} AND type IN ('app', 'mount', 'storage')`);
    case "databaseId":
      return inSpace("SELECT id, name FROM databases WHERE space_id = ? AND deleted_at IS NULL");
    case "sqlRisk":
      return [{ id: "low" }, { id: "unknown" }];
    default:
      return null;
  }
}

const selectItems = "SELECT id, name FROM drive_items WHERE space_id = ? AND deleted_at IS NULL";
