import type { IncomingMessage } from "node:http";
import type { MiddlewareHandler } from "hono";
import { cors } from "hono/cors";
import { Refusal } from "./refusal.ts";

/** Whoever reads these answers can sign in as anybody. */
const localOnly = /^\/(dev|fake-providers)\//;

/** Lets the client's pages read the API's answers when they come from another origin. */
export function allowPageOrigins(origins: string[]): MiddlewareHandler {
  const allow = cors({ origin: origins, exposeHeaders: ["*"], maxAge: 7_200 });
  return (c, next) => {
    const isAllowed = origins.includes(c.req.header("Origin") ?? "") && !localOnly.test(c.req.path);
    return isAllowed ? allow(c, next) : next();
  };
}

const localHost = /^(localhost|127\.0\.0\.1|\[::1\])(:\d+)?$/;

/**
 * Other web sites can reach this machine too: by a name of their own that leads to it, or by requests
 * from their pages. Neither gets an answer.
 */
export const refuseForeigners: MiddlewareHandler = (c, next) => {
  const host = c.req.header("Host") ?? "";
  const origin = c.req.header("Origin");
  if (localHost.test(host) && (!origin || origin === `http://${host}`)) return next();
  throw new Refusal(403, "This is for pages of this machine only.");
};

const loopbackAddress = /^(127\.|::1$|::ffff:127\.)/;

/** By these a program tells that it passes on what others ask. */
const forwardingHeader = /^(forwarded|via|x-forwarded-.*|x-real-ip)$/;

/** The service's own git says this where it may not pass for the owner. */
export const ownVia = "1.1 tovane";

/** The service also has names of its own there, for documents. */
const nameOfThisMachine = /^([\w-]+\.)*localhost(:\d+)?$/;

/** A tunnel or a proxy on this machine may lead others to the service. */
export function isFromThisMachine({
  headers,
  socket,
}: Pick<IncomingMessage, "headers" | "socket">): boolean {
  return (
    loopbackAddress.test(socket.remoteAddress ?? "") &&
    [localHost, nameOfThisMachine].some((names) => names.test(headers.host ?? "")) &&
    !Object.keys(headers).some((name) => forwardingHeader.test(name))
  );
}

/**
 * A page of any web site can send a request here, though it may not read the answer. Signing in is for the
 * client's own pages; programs name no origin.
 */
export function refuseForeignPages(origins: string[]): MiddlewareHandler {
  return (c, next) => {
    const origin = c.req.header("Origin");
    if (c.req.method !== "POST" || !origin || origins.includes(origin)) return next();
    throw new Refusal(403, "Only pages of this service can sign in.");
  };
}

const agentHeader = "Tovane-Agent";

/** With it go all requests of agents to this machine and its network. Others don't learn of it. */
export const agentMark = { [agentHeader]: "1" };

/** By the service's own pages an agent could sign in as its user, and allow itself anything. */
export const refuseAgents: MiddlewareHandler = (c, next) => {
  if (!c.req.header(agentHeader)) return next();
  throw new Refusal(403, "Of the service itself, agents reach webhooks and apps only.");
};

/** Inside a foreign page, the user would press what that wants. Only the samples are made to be shown there, at their own host. */
export function refuseForeignFrames(samplesUrl: string): MiddlewareHandler {
  return async (c, next) => {
    await next();
    const { headers } = c.res;
    const isPage = headers.get("Content-Type")?.startsWith("text/html");
    // A user's file has a rule of its own.
    const isFree = headers.has("Content-Security-Policy") || c.req.url.startsWith(`${samplesUrl}/`);
    if (isPage && !isFree) c.header("Content-Security-Policy", "frame-ancestors 'self'");
  };
}
