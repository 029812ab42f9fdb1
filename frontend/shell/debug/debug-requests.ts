/*
 * Answers one HTTP request about the running program. A request passes the address check, then the
 * open health route, then the token check, and only then reaches answerTo, which picks the window
 * and asks its page. What answerTo returns decides the form of the reply: bytes go out as a
 * picture, undefined as 404, the rest as JSON. Errors thrown on the way become 400 for a
 * BadRequest and 500 otherwise.
 */
import { timingSafeEqual } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import { text } from "node:stream/consumers";
import type { WebContents } from "#platform/desktop/contract.ts";
import { recordOf } from "#shared/json.ts";
import { toError } from "#shared/to-error.ts";
import type { Shell } from "../shell.ts";
import type { WindowRegistry } from "../windows/window-registry.ts";
import { STATE_SCRIPT } from "./state-script.ts";
import { describeZOrder } from "./z-order.ts";

/**
 * The last is the IPv4 address as a socket that also serves IPv6 reports it.
 */
const loopbackAddresses = ["127.0.0.1", "::1", "::ffff:127.0.0.1"];

/** What the user of the request is to blame for. */
class BadRequest extends Error {}

export async function handleDebugRequest(
  shell: Shell,
  token: string,
  request: IncomingMessage,
  response: ServerResponse,
) {
  if (!loopbackAddresses.includes(request.socket.remoteAddress ?? "")) {
    return sendJson(response, 403, { error: "loopback only" });
  }
  // A request target that cannot be parsed throws outside the try below, so the promise rejects
  // and the caller has to answer.
  const { pathname, searchParams } = new URL(request.url ?? "/", "http://127.0.0.1");
  const route = `${request.method} ${pathname}`;
  if (route === "GET /health") {
    const { registry, environment } = shell;
    const windowCount = registry.getAll().length;
    return sendJson(response, 200, { ok: true, env: environment.tovaneEnv, windowCount });
  }
  if (!isToken(token, request.headers.authorization)) {
    return sendJson(response, 401, { error: "unauthorized" });
  }
  try {
    const answer = await answerTo(shell, route, searchParams.get("windowId"), request);
    if (answer instanceof Uint8Array) {
      const headers = { "Content-Type": "image/png", "Content-Length": answer.byteLength };
      response.writeHead(200, headers).end(answer);
    } else if (answer === undefined) sendJson(response, 404, { error: "not found" });
    else sendJson(response, 200, answer);
  } catch (error) {
    const status = error instanceof BadRequest ? 400 : 500;
    sendJson(response, status, { error: toError(error).message });
  }
}

export function sendJson(response: ServerResponse, status: number, answer: unknown) {
  // The length must count bytes, not characters: "é" is one character but two bytes in UTF-8.
  const body = JSON.stringify(answer);
  response
    .writeHead(status, {
      "Content-Type": "application/json; charset=utf-8",
      "Content-Length": Buffer.byteLength(body),
    })
    .end(body);
}

/** A picture, or what can be written as JSON; nothing for an unknown route. */
async function answerTo(
  { registry, browser }: Shell,
  route: string,
  windowId: string | null,
  request: IncomingMessage,
): Promise<unknown> {
  // Looked up only when a route calls it, so "/browser" and unknown routes answer even with no
  // window open.
  const shown = () => resolveShellWindow(registry, windowId);
  switch (route) {
    case "GET /state":
      // A script that yields undefined must become null here, or it would be taken for an unknown
      // route and answered with 404.
      return (await runInPage(shown().window.page, STATE_SCRIPT)) ?? null;
    case "GET /browser":
      return browser.getBrowserEngineDiagnostics();
    case "GET /screenshot":
      return (await livePage(shown().window.page).capturePage()).toPNG();
    case "GET /zorder":
      return describeZOrder(shown());
    case "POST /eval": {
      // This windowId comes from the body and hides the one from the query, which this route
      // ignores.
      const { code, windowId } = readBody(await text(request));
      if (typeof code !== "string" || !code.trim()) throw new BadRequest("code required");
      const { window } = resolveShellWindow(registry, windowId);
      return { result: await runInPage(window.page, code) };
    }
    default:
      return undefined;
  }
}

function readBody(body: string): Record<string, unknown> {
  // An empty body counts as an empty object, so the sender hears "code required" and not "invalid
  // json".
  if (!body) return {};
  try {
    return recordOf(JSON.parse(body));
  } catch {
    throw new BadRequest("invalid json");
  }
}

/** Without an id the focused one, else the oldest. */
function resolveShellWindow(registry: WindowRegistry, windowId: unknown) {
  const found = windowId
    ? registry.getAll().find(({ id }) => id === windowId)
    : registry.getFocusedOrFirst();
  if (found) return found;
  throw new Error(windowId ? `No window with id "${windowId}"` : "No shell windows open");
}

function livePage(page: WebContents): WebContents {
  if (page.isDestroyed() || page.isCrashed()) {
    throw new Error("The window's page is not available.");
  }
  return page;
}

const runInPage = (page: WebContents, code: string) => livePage(page).executeJavaScript(code, true);

function isToken(expected: string, authorization = ""): boolean {
  const given = Buffer.from(/^bearer\s+(\S+)$/i.exec(authorization.trim())?.[1] ?? "");
  const token = Buffer.from(expected);
  // timingSafeEqual throws on buffers of unequal length, so the lengths are compared first. A
  // missing or malformed header gives zero bytes and fails there.
  return given.length === token.length && timingSafeEqual(given, token);
}
