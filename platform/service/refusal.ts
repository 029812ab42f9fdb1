import type { Context } from "hono";
import type { ContentfulStatusCode } from "hono/utils/http-status";
import { z } from "zod";
import { takeTurns } from "#shared/device/take-turns.ts";
import { mayBeDone } from "#shared/types/chat.ts";

/** Thrown anywhere below a route, it becomes the answer. Its message is a sentence for people. */
export class Refusal extends Error {
  constructor(
    readonly status: ContentfulStatusCode,
    message: string,
    /** What programs read in the answer, beside the message. */
    readonly details: object = {},
  ) {
    super(message);
  }
}

/** What the agent reads of a failed call. What was asked and has not answered in time may have done its work. */
export function failureForAgent(error: Error): { content: string; isError: true } {
  const isLate = error instanceof Refusal && error.status === 504;
  return { content: isLate ? `${error.message} ${mayBeDone}` : error.message, isError: true };
}

/** Clients read the one or the other. */
export function errorBody(text: string): { error: string; message: string } {
  return { error: text, message: text };
}

/** Changes each by itself, so that one that is refused keeps no other back. Answers those with the reasons. */
export async function refusedAmong<Name extends string>(
  names: Iterable<Name>,
  change: (name: Name) => unknown,
): Promise<[Name, string][]> {
  const refused: [Name, string][] = [];
  const letOthers = takeTurns();
  for (const name of names) {
    await letOthers();
    try {
      await change(name);
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      refused.push([name, error.message]);
    }
  }
  return refused;
}

/** The JSON of a request. One of another shape is refused, with `text` or with what is wrong. */
export async function readBody<Body>(
  c: Context,
  shape: z.ZodType<Body>,
  text?: string,
): Promise<Body> {
  return parseBody(shape, await c.req.json().catch(() => null), text);
}

export function parseBody<Body>(shape: z.ZodType<Body>, given: unknown, text?: string): Body {
  const body = shape.safeParse(given);
  if (!body.success) throw new Refusal(400, text ?? z.prettifyError(body.error));
  return body.data;
}

/** The part "file" of a multipart request. */
export async function readFilePart(c: Context): Promise<File> {
  const file = (await c.req.formData().catch(() => null))?.get("file");
  if (!(file instanceof File)) throw new Refusal(400, "There is no file in this request.");
  return file;
}
