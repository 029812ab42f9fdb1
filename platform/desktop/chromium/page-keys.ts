import type { DevTools, DevToolsSession } from "./devtools.ts";
import { scriptOf } from "./injected.ts";
import { type KeyReport, muteBrowserKeys } from "./key-agent.ts";
import { agentWorld } from "./page-agent.ts";

/** The key rule in one page, and in frames of other sites, which have processes of their own. */
export class PageKeys {
  private readonly scripts = new Set<ReplaceableScript>();

  constructor(
    private readonly devTools: DevTools,
    private source: string,
    private readonly receive: (report: KeyReport) => void,
  ) {}

  set(source: string) {
    this.source = source;
    for (const script of this.scripts) script.set(source);
  }

  /** Resolves when the documents to come have the rule. */
  async follow(session: DevToolsSession): Promise<void> {
    const script = new ReplaceableScript(session);
    this.scripts.add(script);
    session.ended.then(() => this.scripts.delete(script));
    session.on("Target.attachedToTarget", ({ sessionId }) =>
      this.followFrame(this.devTools.session(sessionId)),
    );
    await Promise.all([
      session.send("Page.addScriptToEvaluateOnNewDocument", {
        source: scriptOf(muteBrowserKeys),
        worldName: agentWorld,
      }),
      script.set(this.source),
      session.send("Target.setAutoAttach", {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: [{ type: "iframe" }],
      }),
    ]);
  }

  private async followFrame(frame: DevToolsSession) {
    frame.on("Runtime.bindingCalled", ({ payload }) => this.receive(JSON.parse(payload)));
    frame.tell("Page.enable");
    frame.tell("Runtime.enable");
    frame.tell("Runtime.addBinding", { name: "hostReport", executionContextName: agentWorld });
    await this.follow(frame).catch(() => {});
    frame.tell("Runtime.runIfWaitingForDebugger");
  }
}

/** Holds in the documents that are there, and in later ones until the next script comes. */
class ReplaceableScript {
  private source = "";
  private lastId: Promise<string | null> = Promise.resolve(null);

  constructor(private readonly session: DevToolsSession) {}

  async set(source: string) {
    if (source === this.source) return;
    this.source = source;
    const { session, lastId } = this;
    const added = session.send("Page.addScriptToEvaluateOnNewDocument", {
      source,
      worldName: agentWorld,
      runImmediately: true,
    });
    this.lastId = added.then(
      ({ identifier }) => identifier,
      () => null,
    );
    await added;
    const identifier = await lastId;
    if (identifier) session.tell("Page.removeScriptToEvaluateOnNewDocument", { identifier });
  }
}
