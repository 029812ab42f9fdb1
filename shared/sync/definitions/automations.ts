import { type SyncStreamSpec, selectOfSpaces, tablePolicy, USER_SPACES_CTE } from "./stream.ts";

export const automations: SyncStreamSpec = {
  name: "automations",
  autoSubscribe: true,
  priority: 1,
  with: [USER_SPACES_CTE],
  tablePolicies: [tablePolicy("automations", "firstOpen", "Small current configuration.")],
  queries: [selectOfSpaces("automations")],
};
