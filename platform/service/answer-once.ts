import type { IncomingMessage } from "node:http";
import type { MiddlewareHandler } from "hono";
import type { Clock } from "./contract.ts";
import type { ServiceEnv } from "./env.ts";

/** Who has got no answer by then has long given up. */
const keptMs = 600_000;

interface Answer {
  /** Infinite while it is awaited: to copy a large folder takes its time. */
  time: number;
  /** Null when nothing was changed: the request may be tried again. */
  response: Promise<Response | null>;
  /** What still comes in of the request. */
  incoming?: IncomingMessage;
}

/**
 * An answer may be lost on its way, and then clients, or browsers by themselves, send the request again. With the
 * same `Idempotency-Key` its change is made only once, and the answer is that of the first time.
 */
export function answerOnce(clock: Clock): MiddlewareHandler<ServiceEnv> {
  const answers = new Map<string, Answer>();
  return async (c, next) => {
    const given = c.req.header("Idempotency-Key");
    if (!given) return next();
    const key = `${c.req.path} ${given}`;
    const first = answers.get(key);
    // Its line has died, or nobody would repeat it. The rest would never come.
    if (first?.incoming?.complete === false) first.incoming.socket.destroy();
    const known = await first?.response;
    if (known) {
      // Browsers read no answer before they have sent all.
      await c.req.raw.body?.pipeTo(new WritableStream());
      return known.clone();
    }
    const oldest = clock.now() - keptMs;
    for (const [old, { time }] of answers) if (time < oldest) answers.delete(old);
    const response = next().then(
      () => (c.res.ok ? c.res.clone() : null),
      () => null,
    );
    const { incoming } = c.env ?? {};
    const answer: Answer = { time: Number.POSITIVE_INFINITY, response, incoming };
    answers.set(key, answer);
    await response;
    answer.time = clock.now();
    answer.incoming = undefined;
  };
}
