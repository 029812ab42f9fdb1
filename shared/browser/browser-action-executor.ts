import { toError } from "../to-error.ts";
import type { JsonRecord } from "../types/chat.ts";
import type { BrowserActionHandler, BrowserActionHandlers } from "./action-handler.ts";
import { BROWSER_ACTIONS } from "./browser-actions.ts";
import { BrowserScanStore } from "./browser-scan-store.ts";
import type { BrowserEngineFacade, OperationContext } from "./engine-facade.ts";
import { captureHandlers } from "./handlers/capture.ts";
import { fileHandlers } from "./handlers/files.ts";
import { hostHandlers } from "./handlers/host.ts";
import { interactionHandlers } from "./handlers/interaction.ts";
import { navigationHandlers } from "./handlers/navigation.ts";
import { observationHandlers } from "./handlers/observation.ts";
import { withoutPasswordParameters } from "./page-words.ts";
import { BrowserToolError, type BrowserToolResult, failed } from "./tool-result.ts";

const BROWSER_ACTION_HANDLERS = new Map<string, BrowserActionHandler>(
  [
    navigationHandlers,
    interactionHandlers,
    observationHandlers,
    hostHandlers,
    captureHandlers,
    fileHandlers,
  ].flatMap((handlers: BrowserActionHandlers) => Object.entries(handlers)),
);

const engineActions = [...BROWSER_ACTIONS.values()].filter(({ owner }) => owner === "engine");
if (engineActions.some(({ name }) => !BROWSER_ACTION_HANDLERS.has(name)))
  throw new Error("Browser action handler registry is not exhaustive");

/** Carries out the actions of the tool "browser". Whatever goes wrong is in the result, for a model to read. */
export function createBrowserActionExecutor(scans = new BrowserScanStore()) {
  const execute = async (
    name: string,
    input: JsonRecord,
    engine: BrowserEngineFacade,
    operation?: OperationContext,
  ): Promise<BrowserToolResult> => {
    const action = BROWSER_ACTIONS.get(name);
    const handler = BROWSER_ACTION_HANDLERS.get(name);
    const refuse = (reason: string) =>
      failed("browser_action_unsupported", `Browser action "${name}" ${reason}`);
    if (!action || !handler) return refuse("is not supported on this client");
    const missing = action.requires.find(
      (capability) => !engine.capabilities[capability] || !Object(engine)[capability],
    );
    if (missing) return refuse(`requires capability "${missing}"`);
    try {
      const result = await handler(input, engine, operation, scans);
      return { ...result, content: withoutPasswordParameters(result.content) };
    } catch (thrown) {
      if (thrown instanceof BrowserToolError)
        return failed(thrown.code, withoutPasswordParameters(thrown.message));
      const { name: kind, message } = toError(thrown);
      if (kind === "AbortError" || operation?.signal?.aborted)
        return failed("browser_operation_aborted", "Browser operation aborted");
      return failed("browser_runtime_unavailable", message);
    }
  };
  return { scans, execute };
}
