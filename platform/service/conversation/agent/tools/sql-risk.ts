/** Behind comments and brackets. */
const reading = /^(?:\s|\(|--.*\n)*(?:select|values|show|explain|table|with)\b/i;

/** What begins as a query is "low": Postgres runs it in a transaction that only reads. */
export function sqlRiskOf(sql: string): "low" | "unknown" {
  return reading.test(sql) ? "low" : "unknown";
}
