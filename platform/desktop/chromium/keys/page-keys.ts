import type { DevToolsSession } from "#shared/device/chromium/devtools.ts";
import { agentWorld } from "../pages/page-agent.ts";

/** The key rule in all documents of one page. */
export class PageKeys {
  private readonly scripts = new Set<ReplaceableScript>();

  constructor(private source: string) {}

  set(source: string) {
    this.source = source;
    for (const script of this.scripts) script.set(source);
  }

  /** Resolves when all has come that the page's documents tell of the keys that they have got until now. */
  async settle() {
    const settled = { expression: "0" };
    await Promise.all(
      Array.from(this.scripts, ({ session }) =>
        session.send("Runtime.evaluate", settled).catch(() => {}),
      ),
    );
  }

  /** Resolves when documents to come have the rule. */
  follow(session: DevToolsSession): Promise<void> {
    const script = new ReplaceableScript(session);
    this.scripts.add(script);
    session.ended.then(() => this.scripts.delete(script));
    return script.set(this.source);
  }
}

/** Holds in the documents that are there, and in later ones until the next script comes. */
class ReplaceableScript {
  private source = "";
  private lastId: Promise<string | null> = Promise.resolve(null);

  constructor(readonly session: DevToolsSession) {}

  async set(source: string) {
    if (source === this.source) return;
    this.source = source;
    const { session, lastId } = this;
    const options = { source, worldName: agentWorld, runImmediately: true };
    this.lastId = session.send("Page.addScriptToEvaluateOnNewDocument", options).then(
      ({ identifier }) => identifier,
      // The page is gone.
      () => null,
    );
    await this.lastId;
    const identifier = await lastId;
    if (identifier) session.tell("Page.removeScriptToEvaluateOnNewDocument", { identifier });
  }
}
