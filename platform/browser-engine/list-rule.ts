import { FiltersEngine, Request } from "@ghostery/adblocker";
import type { PageRequest, RequestDecision } from "#platform/desktop/contract.ts";

export type ListRule = (
  request: Pick<PageRequest, "url" | "type" | "documentUrl">,
) => RequestDecision;

type RequestType = Parameters<typeof Request.fromRawDetails>[0]["type"];

/**
 * Throws where the bytes are no compiled lists, or those of another version. The host pages of windows run it too, from a
 * file of its own (`bundle.ts`).
 */
export function readRules(bytes: Uint8Array): ListRule {
  const rules = FiltersEngine.deserialize(bytes);
  return ({ url, type, documentUrl }) => {
    const kind = type === "document" ? "sub_frame" : (type as RequestType);
    const request = Request.fromRawDetails({ url, sourceUrl: documentUrl, type: kind });
    const { match, redirect } = rules.match(request);
    // Some sites wait for the script that is refused.
    return redirect ? { redirectUrl: redirect.dataUrl } : match;
  };
}
