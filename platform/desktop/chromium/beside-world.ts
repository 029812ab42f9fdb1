import type { Protocol } from "devtools-protocol";
import type { DevToolsSession } from "#shared/device/chromium/devtools.ts";
import type { PageFrame } from "../contract.ts";
import { evaluateValue } from "./page-values.ts";

const worldName = "program";
const binding = "tellProgram";

/** Where the program's scripts run in a page of strangers. */
export class BesideWorld {
  /** That of the page, and those of embedded frames with a process of their own. */
  private readonly sessions = new Set<DevToolsSession>();

  constructor(
    private readonly scripts: string[] = [],
    private readonly receive: (text: string) => void,
  ) {}

  async follow(session: DevToolsSession) {
    this.sessions.add(session);
    session.ended.then(() => this.sessions.delete(session));
    if (this.scripts.length === 0) return;
    session.on("Runtime.bindingCalled", ({ name, payload }) => {
      if (name === binding) this.receive(payload);
    });
    await Promise.all([
      session.send("Runtime.addBinding", { name: binding, executionContextName: worldName }),
      ...this.scripts.map((source) =>
        session.send("Page.addScriptToEvaluateOnNewDocument", { source, worldName }),
      ),
    ]);
  }

  async frames(): Promise<PageFrame[]> {
    const found = await Promise.all(
      Array.from(this.sessions, async (session) => {
        // A frame may go meanwhile.
        const answer = await session.send("Page.getFrameTree").catch(() => null);
        const ids = answer ? idsOf(answer.frameTree) : [];
        return ids.map((id) => ({
          executeJavaScript: (code: string, userGesture = false) =>
            run(session, id, code, userGesture),
        }));
      }),
    );
    return found.flat();
  }
}

/** Chromium answers with the same world each time, until the frame has another document. */
async function run(session: DevToolsSession, frameId: string, code: string, userGesture: boolean) {
  const world = await session.send("Page.createIsolatedWorld", { frameId, worldName });
  return evaluateValue(session, code, userGesture, world.executionContextId);
}

const idsOf = ({ frame, childFrames = [] }: Protocol.Page.FrameTree): string[] => [
  frame.id,
  ...childFrames.flatMap(idsOf),
];
