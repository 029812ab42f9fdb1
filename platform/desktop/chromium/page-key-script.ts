import type { DevToolsSession } from "./devtools.ts";
import { agentWorld } from "./page-agent.ts";

/** The key rule in one page: it holds at once, and in later documents until the next one comes. */
export class PageKeyScript {
  private source = "";
  private lastId: Promise<string | undefined> = Promise.resolve(undefined);

  constructor(private readonly session: DevToolsSession) {}

  set(source: string) {
    if (source === this.source) return;
    this.source = source;
    const options = { source, worldName: agentWorld, runImmediately: true };
    const { session, lastId } = this;
    const added = session.send("Page.addScriptToEvaluateOnNewDocument", options);
    this.lastId = added.then(
      async ({ identifier }) => {
        const last = await lastId;
        if (last) session.tell("Page.removeScriptToEvaluateOnNewDocument", { identifier: last });
        return identifier;
      },
      () => undefined,
    );
  }
}
