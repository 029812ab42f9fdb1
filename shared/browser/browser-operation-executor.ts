import { textOf } from "../json.ts";
import type { AppRuntime } from "../runtime/app-runtime.ts";
import type { ClientToolHandler } from "../runtime/conversation/tool-calls/client-tool.ts";
import { createBrowserActionExecutor } from "./browser-action-executor.ts";
import { BROWSER_ACTIONS, isChallengeGatedAction } from "./browser-actions.ts";
import type { BrowserEngineFacade, OperationContext } from "./engine-facade.ts";
import { wayAfter } from "./page-words.ts";
import { type BrowserToolResult, failed } from "./tool-result.ts";

export const CHALLENGE_WAIT_MS = 30_000;
const challengePollMs = 100;

/** Runs the agent's calls of the tool "browser" on the web pages of this device. */
export class BrowserOperationExecutor {
  private readonly actions = createBrowserActionExecutor();

  constructor(
    private readonly runtime: AppRuntime,
    private readonly getEngine: () => BrowserEngineFacade | null,
  ) {}

  asToolHandler(): ClientToolHandler {
    return async ({ input }, _, signal) => {
      const action = textOf(input.action) ?? "";
      const engine = this.getEngine();
      if (!engine) return failed("browser_runtime_unavailable", "No browser runs on this device.");
      if (BROWSER_ACTIONS.get(action)?.owner !== "engine")
        return this.actions.execute(action, input, engine);
      const operation = await this.findOperation(action, textOf(input.browserTabId), signal);
      if ("isError" in operation) return operation;
      if (isChallengeGatedAction(action)) await this.untilUnchallenged(operation);
      return this.actions.execute(action, input, engine, operation);
    };
  }

  /** Incognito tabs, and those of other users, do not exist for the agent. */
  private async findOperation(
    action: string,
    givenId: string | undefined,
    signal: AbortSignal | undefined,
  ): Promise<OperationContext | BrowserToolResult> {
    const way = 'Action "sessions" lists the open tabs, and "tab_open" opens one.';
    const browserTabId = givenId?.trim();
    if (!browserTabId) return failed("tab_not_found", `browserTabId is required. ${way}`);
    const tab = await this.runtime.browser.findTabForAgent(browserTabId);
    if (!tab) return failed("tab_not_found", `There is no browser tab ${browserTabId}. ${way}`);
    const { sessionId, profileId, navigationGeneration, failure } = tab;
    // What Chromium shows instead is not the site's, and could lead past a broken certificate.
    if (failure && isChallengeGatedAction(action)) {
      const reason = `${failure.url} has not opened: ${failure.message}.`;
      return failed("navigation_failed", `${reason} ${wayAfter(failure.message)}`);
    }
    return {
      browserTabId,
      sessionId,
      profileId,
      navigationGeneration,
      operationId: crypto.randomUUID(),
      signal,
      readChallenge: () => this.challengeOf(browserTabId),
    };
  }

  /** A site that still checks its visitor shows nothing of its own. */
  private async untilUnchallenged({ browserTabId, signal }: OperationContext) {
    for (const end = Date.now() + CHALLENGE_WAIT_MS; Date.now() < end && !signal?.aborted; ) {
      if (!this.challengeOf(browserTabId)) return;
      await new Promise((resolve) => setTimeout(resolve, challengePollMs));
    }
  }

  private challengeOf(browserTabId: string): string | null {
    const { visible, title } = this.runtime.browserChallenge.bannerForTab(browserTabId);
    return visible ? title : null;
  }
}
