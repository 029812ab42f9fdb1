import type { SqlRow } from "#shared/sync/engine.ts";
import type { ServiceParts } from "../parts.ts";

/** Who does the work of an automation. One that names nobody has the assistant of its space. */
export function agentOf(
  { rows, spaces }: Pick<ServiceParts, "rows" | "spaces">,
  { agent_id, space_id }: SqlRow,
) {
  const agent = rows.read("agents", String(agent_id ?? spaces.assistantOf(String(space_id))));
  // A member of two spaces could have named one whose instructions nobody here can read.
  return agent?.space_id === space_id ? agent : null;
}
