import { recordOf, textOf } from "../../../json.ts";
import { toError } from "../../../to-error.ts";
import { normalizeToolInput } from "../../../tools/tool-input.ts";
import type {
  ClientToolInvocation,
  ClientToolResult,
  ToolResultFile,
} from "../../../types/realtime.ts";
import type { ToolExecutionContext } from "../../../types/tool-vocabulary.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { EmptyModule } from "../../ground/stores/runtime-module.ts";
import { type ClientToolHandler, toolError } from "./client-tool.ts";

/** Runs the tools of the agent that need this device. A tool's code comes when it is first called. */
export class ClientToolExecutor extends EmptyModule {
  readonly contextId: ToolExecutionContext = "client";
  private readonly handlers = new Map<string, ClientToolHandler>();

  constructor(protected readonly runtime: AppRuntime) {
    super();
    this.registerToolHandler("tab", async (invocation) =>
      (await import("./tab/tab-tool.ts")).runTabTool(invocation, runtime),
    );
  }

  registerToolHandler(name: string, handler: ClientToolHandler) {
    this.handlers.set(name, handler);
  }

  supportedTools(): string[] {
    return [...this.handlers.keys()];
  }

  /** Never fails: whatever goes wrong is the result, in words for the agent. */
  async execute(invocation: ClientToolInvocation, signal?: AbortSignal): Promise<ClientToolResult> {
    const { toolName, context } = invocation;
    const handler = this.handlers.get(toolName);
    if (!handler) return toolError(`Tool "${toolName}" is not supported on this platform`);

    const { computer, tabs } = this.runtime;
    const input = normalizeToolInput(recordOf(invocation.input));
    const target = textOf(input.computerId)?.trim();
    if (target && target !== computer.deviceComputerId) {
      const ownId = computer.deviceComputerId ? ` (${computer.deviceComputerId})` : "";
      return toolError(`Tool target ${target} does not match this computer${ownId}.`);
    }

    const tabIds = [input.tabId, input.browserTabId].flatMap((id) => textOf(id) || []);
    for (const id of tabIds) tabs.lifecycle?.markAiBusy(id);
    try {
      if (context.source === "thread") {
        for (const id of tabIds) tabs.lifecycle?.associateTabWithThread(id, context.threadId);
      }
      return await withSmallPictures(await handler({ ...invocation, input }, this.runtime, signal));
    } catch (error) {
      return toolError(`Tool execution error: ${toError(error).message}`);
    } finally {
      for (const id of tabIds) tabs.lifecycle?.clearAiBusy(id);
    }
  }
}

async function withSmallPictures(result: ClientToolResult): Promise<ClientToolResult> {
  if (!result.files?.some(isPicture)) return result;
  const { scaleForModel } = await import("../../workspace/tabs/switcher/tab-pictures.ts");
  const scale = (file: ToolResultFile) =>
    // What the browser can't read is still a picture for others.
    isPicture(file) ? scaleForModel(file).catch(() => file) : file;
  return { ...result, files: await Promise.all(result.files.map(scale)) };
}

function isPicture({ fileType }: ToolResultFile): boolean {
  return fileType === "image";
}
