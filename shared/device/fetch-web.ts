import { Readable } from "node:stream";
import { askServer, proxyFor } from "./server-request.ts";

interface WebRequest {
  headers?: Record<string, string>;
  signal: AbortSignal;
}

const maxRedirects = 10;

/**
 * As `fetch`, and also through a company's proxy, and from the names of this machine that end in ".localhost". Without
 * any cookie of a page.
 */
export async function fetchWeb(address: URL, request: WebRequest): Promise<Response> {
  let url = address;
  let { headers } = request;
  for (let count = 0; count < maxRedirects; count++) {
    const isHere = url.hostname.endsWith(".localhost");
    if (!isHere && !proxyFor(url)) return fetch(url, { ...request, headers });
    const answer = await ask(url, headers, request.signal);
    const location = answer.headers.get("Location");
    if (answer.status < 300 || answer.status > 399 || !location) return answer;
    const next = new URL(location, url);
    if (next.origin !== url.origin) headers = withoutLogin(headers);
    url = next;
  }
  throw new Error(`${address.host} leads round in a circle.`);
}

async function ask(
  { href }: URL,
  headers: WebRequest["headers"],
  signal: AbortSignal,
): Promise<Response> {
  // Some sites answer nobody who has no name. `fetch` tells the same.
  const sent = { "User-Agent": "node", ...headers };
  const answer = await askServer(href, "GET", sent, Buffer.of(), signal);
  const { statusCode: status = 500, statusMessage: statusText } = answer;
  const told = ["content-type", "location"].flatMap((name) => {
    const value = answer.headers[name];
    return typeof value === "string" ? [[name, value]] : [];
  });
  const init = { status, statusText, headers: Object.fromEntries(told) };
  // Where it leads on, nobody reads what it says.
  if (status === 204 || answer.headers.location) {
    answer.destroy();
    return new Response(null, init);
  }
  // So a reader fails for the reason that the signal has.
  const body = (Readable.toWeb(answer) as ReadableStream).pipeThrough(new TransformStream(), {
    signal,
  });
  return new Response(body, init);
}

/** Another site must not learn who asks. */
function withoutLogin(headers: Record<string, string> = {}): Record<string, string> {
  const kept = Object.entries(headers).filter(([name]) => !/^(authorization|cookie)$/i.test(name));
  return Object.fromEntries(kept);
}
