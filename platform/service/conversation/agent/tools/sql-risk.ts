const reading = /^\s*(select|values|show|explain|table|with)\b/i;
/** Also inside of what begins harmlessly, as in "with … as (delete …)". */
const writing =
  /\b(insert|update|delete|merge|into|create|alter|drop|truncate|grant|revoke|call|do|copy|lock|set|analyze|analyse|vacuum|refresh|execute|prepare|listen|notify)\b/i;

/** Whether a statement can only read. Where that is in doubt, it is "unknown". */
export function sqlRiskOf(sql: string): "low" | "unknown" {
  const statement = sql.trim().replace(/;$/, "");
  const isSingle = !statement.includes(";");
  return isSingle && reading.test(statement) && !writing.test(statement) ? "low" : "unknown";
}
