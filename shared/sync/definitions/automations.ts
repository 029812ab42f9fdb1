import { streamHeads } from "./heads.ts";
import { type SyncStreamSpec, selectOfSpaces, tablePolicy, USER_SPACES_CTE } from "./stream.ts";

export const automations: SyncStreamSpec = {
  ...streamHeads.automations,
  autoSubscribe: true,
  with: [USER_SPACES_CTE],
  tablePolicies: [tablePolicy("automations", "firstOpen", "Small current configuration.")],
  queries: [selectOfSpaces("automations")],
};
