import { listOf } from "../../../../json.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { healthPermissionTool } from "../client-tool.ts";
import type { ClientToolExecutor } from "../client-tool-executor.ts";

export function registerHealthToolHandlers(executor: ClientToolExecutor, { health }: AppRuntime) {
  if (!health.isSupported) return;
  const load = () => import("./health-tool.ts");
  executor.registerToolHandler("health", async (invocation) =>
    (await load()).dispatchHealthTool(invocation, health),
  );
  executor.registerToolHandler(healthPermissionTool, async ({ input }) => {
    const markers = listOf(input.markers).filter((marker) => typeof marker === "string");
    return (await load()).requestAuthorization(markers, input, health);
  });
}
