import type { WebContents } from "#platform/desktop/contract.ts";
import { protocolOf } from "./protocol.ts";

interface Found {
  result?: { objectId?: string; value?: unknown };
  objects?: { objectId?: string };
}

/**
 * Whether the page's own document is connected with another device, as in a call or while it sends a file, or with a
 * microphone or a camera. No script but the site's own reaches such a connection. So the page's memory is searched, which
 * takes seconds if that is large, and the page stands still meanwhile. One search finds both kinds.
 */
export async function isConnected(page: WebContents): Promise<boolean> {
  const ask = (method: string, params: object) =>
    protocolOf(page).send(`Runtime.${method}`, params) as Promise<Found>;
  const objectGroup = "connections";
  const { result: kind } = await ask("evaluate", {
    expression: "EventTarget.prototype",
    objectGroup,
  });
  const { objects } = await ask("queryObjects", { prototypeObjectId: kind?.objectId, objectGroup });
  const { result: answer } = await ask("callFunctionOn", {
    objectId: objects?.objectId,
    functionDeclaration: `function () {
      return this.some((target) => {
        try {
          if (target instanceof RTCPeerConnection) return target.connectionState === "connected";
          return target instanceof MediaStream && target.active;
        } catch {
          // The prototype of a site's own kind of stream is in no state.
          return false;
        }
      });
    }`,
    returnByValue: true,
  });
  await ask("releaseObjectGroup", { objectGroup });
  return answer?.value === true;
}
