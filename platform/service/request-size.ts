import type { MiddlewareHandler } from "hono";
import { bodyLimit } from "hono/body-limit";
import { largestAttachmentMb } from "#shared/types/chat.ts";
import { bearerOf, identify } from "./auth/require-identity.ts";
import type { Tokens } from "./auth/tokens.ts";
import type { ServiceEnv } from "./env.ts";
import { Refusal } from "./refusal.ts";
import type { ServiceSettings } from "./settings.ts";

/** These go to the disk as they come in. */
const uploadPath = /^\/spaces\/[^/]+\/drive\/upload$/;

/** Git reads these itself as they come in, and does not say how long a large push is. */
const gitPath = /^\/git\/[^/]+\/[^/]+\.git\//;

/** What a form has around its file. */
const formSize = 2 ** 16;

/** Requests are read into memory whole, with the files that they bring. */
const largestRequest = largestAttachmentMb * 2 ** 20 + formSize;

/** Without a valid token there is only signing in. */
const largestAnonymousRequest = 2 ** 20;

/** Refuses a request that is too large before it is read. Node lets none grow beyond its announced length. */
export function limitBodies(
  tokens: Tokens,
  { maxUploadBytes }: ServiceSettings,
): MiddlewareHandler<ServiceEnv> {
  return async (c, next) => {
    if (gitPath.test(c.req.path)) return next();
    if (c.req.header("Transfer-Encoding")) {
      throw new Refusal(411, "A request must say how long it is.");
    }
    const length = Number(c.req.header("Content-Length") ?? 0);
    if (length <= largestAnonymousRequest) return next();
    // Anybody can write a header. A token that has just run out is told from a request that is too large.
    const isNamed = Boolean(c.req.header("Authorization"));
    if (isNamed) await identify(c, tokens, bearerOf(c));
    const isUpload = uploadPath.test(c.req.path);
    if (isNamed && length <= (isUpload ? maxUploadBytes + formSize : largestRequest)) return next();
    throw tooLarge();
  };
}

/** For what is asked of other hosts, where nobody has a token. */
export function limitBody(maxSize: number): MiddlewareHandler<ServiceEnv> {
  const onError = () => {
    throw tooLarge();
  };
  return bodyLimit({ maxSize, onError });
}

/** What makes a request large is a file in it. */
export function tooLarge(): Refusal {
  return new Refusal(413, "This file is larger than the service takes.");
}
