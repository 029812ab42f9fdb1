import { type IncomingMessage, type RequestOptions, request as requestPlain } from "node:http";
import { request as requestSecure } from "node:https";
import type { Socket } from "node:net";

/** Asks a server in place of Chromium, through the proxy of a company too. */
export async function askServer(
  url: string,
  method: string,
  given: object,
  body: Buffer,
  signal?: AbortSignal,
): Promise<IncomingMessage> {
  const { protocol, origin, hostname, port, pathname, search } = new URL(url);
  // Node.js names it for some methods only, and a server would take the body of others for a request of its own.
  const length = body.length > 0 && { "Content-Length": body.length };
  const headers = { ...given, ...length, Host: port ? `${hostname}:${port}` : hostname };
  const server = {
    // Browsers know that names which end in ".localhost" are this machine. The system's own look-up may not.
    host: hostname.endsWith(".localhost") ? "127.0.0.1" : hostname,
    port,
    path: pathname + search,
    method,
    headers,
    servername: hostname,
  };
  const proxy = proxyFor(new URL(url));
  if (!proxy) return send(protocol, server, signal, body);
  if (protocol === "http:") {
    const way = wayTo(proxy, method, origin + server.path, headers);
    return send(proxy.protocol, way, signal, body);
  }
  const socket = await openTunnel(proxy, `${hostname}:${port || 443}`, signal);
  return send(protocol, { ...server, socket }, signal, body);
}

function send(
  protocol: string,
  options: RequestOptions & { socket?: Socket },
  signal?: AbortSignal,
  body?: Buffer,
): Promise<IncomingMessage> {
  const start = protocol === "https:" ? requestSecure : requestPlain;
  return new Promise((resolve, reject) => {
    // A connection that is kept open may end just when it is used again.
    const request = start({ ...options, agent: false, signal }, resolve);
    request.on("connect", resolve);
    request.on("error", (error) => reject(signal?.aborted ? signal.reason : error));
    request.end(body);
  });
}

/** The proxy sees nothing of what goes through. */
async function openTunnel(proxy: URL, place: string, signal?: AbortSignal): Promise<Socket> {
  const way = wayTo(proxy, "CONNECT", place, { Host: place });
  const { statusCode, socket } = await send(proxy.protocol, way, signal);
  if (statusCode === 200) return socket;
  socket.destroy();
  throw new Error(`The proxy answers ${statusCode}`);
}

function wayTo(
  { hostname, port, username, password }: URL,
  method: string,
  path: string,
  headers: object,
): RequestOptions {
  const login = Buffer.from(decodeURIComponent(`${username}:${password}`)).toString("base64");
  const signedIn = username && { "Proxy-Authorization": `Basic ${login}` };
  return { host: hostname, port, method, path, headers: { ...headers, ...signedIn } };
}

/** As the environment names it. Null where the way is straight: to this machine always. */
export function proxyFor({ protocol, hostname, port }: URL): URL | null {
  const read = (name: string) => process.env[name] ?? process.env[name.toUpperCase()] ?? "";
  const address = read(`${protocol.slice(0, -1)}_proxy`);
  const isHere = /^(.+\.)?localhost$|^127\.|^\[::1\]$/.test(hostname);
  const usualPort = protocol === "https:" ? "443" : "80";
  if (!address || isHere || isExempt(read("no_proxy"), hostname, port || usualPort)) return null;
  const proxy = URL.parse(address.includes("://") ? address : `http://${address}`);
  return proxy && /^https?:$/.test(proxy.protocol) ? proxy : null;
}

/** A name in the list stands for all below it, too. */
function isExempt(list: string, hostname: string, port: string): boolean {
  return list.split(/[\s,]+/).some((entry) => {
    const [, name, only = port] = /^(?:\*?\.)?(.+?)(?::(\d+))?$/.exec(entry.toLowerCase()) ?? [];
    return name === "*" || (`.${hostname}`.endsWith(`.${name}`) && only === port);
  });
}
