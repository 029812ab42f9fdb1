import { once } from "node:events";
import { get, type IncomingMessage } from "node:http";
import { Readable } from "node:stream";

interface WebRequest {
  headers?: Record<string, string>;
  signal: AbortSignal;
}

const maxRedirects = 10;

/** As `fetch`, and also from the names of this machine that end in ".localhost". Without any cookie of a page. */
export async function fetchWeb(address: URL, request: WebRequest): Promise<Response> {
  let url = address;
  for (let count = 0; count < maxRedirects; count++) {
    const isHere = url.protocol === "http:" && url.hostname.endsWith(".localhost");
    if (!isHere) return fetch(url, request);
    const answer = await askThisMachine(url, request);
    const location = answer.headers.get("Location");
    if (answer.status < 300 || answer.status > 399 || !location) return answer;
    url = new URL(location, url);
  }
  throw new Error(`${address.host} leads round in a circle.`);
}

/** Browsers know whose names end like this. The system's own look-up may not. */
async function askThisMachine(
  { host, port, pathname, search }: URL,
  { headers, signal }: WebRequest,
): Promise<Response> {
  const path = pathname + search;
  const request = get({ host: "127.0.0.1", port, path, headers: { ...headers, host }, signal });
  const [answer]: IncomingMessage[] = await once(request, "response");
  if (!answer) throw new Error("No answer");
  const { statusCode = 500, statusMessage } = answer;
  const told = ["content-type", "location"].flatMap((name) => {
    const value = answer.headers[name];
    return typeof value === "string" ? [[name, value]] : [];
  });
  // Where it leads on, nobody reads what it says.
  if (answer.headers.location) answer.resume();
  const body = answer.headers.location ? null : (Readable.toWeb(answer) as ReadableStream);
  const init = { status: statusCode, statusText: statusMessage, headers: Object.fromEntries(told) };
  return new Response(body, init);
}
