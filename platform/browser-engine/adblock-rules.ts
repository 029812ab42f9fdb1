import type { PageRequest, RequestDecision } from "#platform/desktop/contract.ts";

export type ListRule = (request: PageRequest) => RequestDecision;

type RequestType = Parameters<
  typeof import("@ghostery/adblocker").Request.fromRawDetails
>[0]["type"];

/** Rejects where the bytes are no compiled lists, or those of another version. */
export async function readRules(bytes: Uint8Array): Promise<ListRule> {
  // Large, and of no use to who opens no web page.
  const { FiltersEngine, Request } = await import("@ghostery/adblocker");
  const rules = FiltersEngine.deserialize(bytes);
  return ({ url, type, documentUrl }) => {
    const kind = type === "document" ? "sub_frame" : (type as RequestType);
    const request = Request.fromRawDetails({ url, sourceUrl: documentUrl, type: kind });
    const { match, redirect } = rules.match(request);
    // Some sites wait for the script that is refused.
    return redirect ? { redirectUrl: redirect.dataUrl } : match;
  };
}
