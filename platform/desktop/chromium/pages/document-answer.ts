import type { Protocol } from "devtools-protocol";
import type { DevToolsSession } from "#shared/device/chromium/devtools.ts";
import type { PolicyRule } from "../../contract.ts";

/** What tells how the body was sent, which is unpacked by now. */
const transferHeaders = ["content-encoding", "content-length", "transfer-encoding"];

/**
 * Chromium takes another policy only with a whole answer of ours, so the document's text passes through the program.
 * False when the answer may go on as it is.
 */
export async function answerWhole(
  browser: DevToolsSession,
  {
    requestId,
    request,
    responseHeaders = [],
    responseStatusCode = 0,
  }: Protocol.Fetch.RequestPausedEvent,
  rule: PolicyRule | null | undefined,
  isChanged: boolean,
): Promise<boolean> {
  const headerOf = (wanted: string) =>
    responseHeaders.find(({ name }) => name.toLowerCase() === wanted)?.value;
  const isPage = /^(text\/html|application\/xhtml)/i.test(headerOf("content-type") ?? "");
  const isSaved = /^attachment/i.test(headerOf("content-disposition") ?? "");
  const isMoved = responseStatusCode >= 300 && responseStatusCode < 400;
  const hasPolicy = rule && headerOf("content-security-policy") !== undefined;
  if (!(hasPolicy || isChanged) || !isPage || isSaved || isMoved) return false;
  const { body, base64Encoded } = await browser.send("Fetch.getResponseBody", { requestId });
  const headers = responseHeaders
    .filter(({ name }) => !transferHeaders.includes(name.toLowerCase()))
    .map(({ name, value }) =>
      rule && name.toLowerCase() === "content-security-policy"
        ? { name, value: rule.change(request.url, value) }
        : { name, value },
    );
  const answer = {
    requestId,
    responseCode: responseStatusCode,
    responseHeaders: headers,
    body: base64Encoded ? body : Buffer.from(body).toString("base64"),
  };
  // One that is too large goes on as it is.
  return browser.send("Fetch.fulfillRequest", answer).then(
    () => true,
    () => false,
  );
}
