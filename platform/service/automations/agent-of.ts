import type { SqlRow } from "#shared/sync/engine.ts";
import type { ServiceParts } from "../parts.ts";

/** Who does the work of an automation. One that names nobody has the assistant of its space. */
export function agentOf(
  { rows, spaces }: Pick<ServiceParts, "rows" | "spaces">,
  { agent_id, space_id }: SqlRow,
) {
  return rows.read("agents", String(agent_id ?? spaces.assistantOf(String(space_id))));
}
