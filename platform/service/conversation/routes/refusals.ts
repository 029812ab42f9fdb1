import type { Context, MiddlewareHandler } from "hono";
import { z } from "zod";
import { bearerOf } from "../../auth/require-identity.ts";
import type { Tokens } from "../../auth/tokens.ts";
import type { ServiceEnv } from "../../env.ts";
import type { Admission } from "../turns/admission.ts";
import { rowId } from "./requests.ts";

const codes: Record<number, string> = {
  400: "invalid_request",
  404: "not_found",
  429: "rate_limited",
};

const postedMessage = z.object({ userMessageId: rowId });

/** Sees all refusals of the chat routes, also those that were asked for: it stands before the faults. */
export function watchRefusals(tokens: Tokens, admission: Admission): MiddlewareHandler<ServiceEnv> {
  const noteRefusedPost = async (c: Context) => {
    const claims = await tokens.verify(bearerOf(c));
    const post = postedMessage.safeParse(await c.req.json().catch(() => null)).data;
    if (claims && post) admission.noteRefusedPost(claims.identity, post.userMessageId);
  };

  return async (c, next) => {
    await next();
    const { status } = c.res;
    // After any other failure the client posts again by itself, and tells the user nothing.
    if (status < 400 || status >= 500 || status === 401 || status === 403) return;
    if (c.req.path === "/chat/stream") await noteRefusedPost(c);
    const code = codes[status];
    if (code) c.res = Response.json({ code, ...((await c.res.json()) as object) }, { status });
  };
}
