import type { BrowserOperationExecutor } from "../../../browser/browser-operation-executor.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { ClientToolExecutor } from "./client-tool-executor.ts";

/** Also lets the agent use the web pages of this device. */
export class DesktopToolExecutor extends ClientToolExecutor {
  /** One for all calls: it remembers what tabs were last seen to have. */
  private browserExecutor: Promise<BrowserOperationExecutor> | null = null;

  constructor(runtime: AppRuntime) {
    super(runtime);
    this.registerToolHandler("browser", async (...call) => {
      this.browserExecutor ??= this.loadBrowserExecutor();
      return (await this.browserExecutor).asToolHandler()(...call);
    });
  }

  private async loadBrowserExecutor() {
    const code = await import("../../../browser/browser-operation-executor.ts");
    return new code.BrowserOperationExecutor(
      this.runtime,
      () => this.runtime.browser.browserEngine,
    );
  }
}
