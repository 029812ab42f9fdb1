/*
 * Answers with two downloads: a short text, and a stream of zero bytes whose size and duration
 * come from the query.
 */
import type { Context } from "hono";
import { z } from "zod";
import type { ServiceParts } from "../parts.ts";
import type { Site } from "./site-page.ts";

const megabyte = 2 ** 20;

/**
 * A value that is missing, no number or out of range becomes 10, so `mb=0` and `mb=20000` both
 * mean 10 MB.
 */
const bigFile = z.object({
  mb: z.coerce.number().positive().max(10_000).catch(10),
  seconds: z.coerce.number().min(0).max(3600).catch(10),
});

/** A few words that the browser saves, and does not show. */
export function smallFile(c: Context, { name }: Site) {
  return c.body(`The bus to ${name} leaves at nine.\n`, 200, {
    "Content-Type": "text/plain",
    "Content-Disposition": 'attachment; filename="small.txt"',
  });
}

/** As large as its address says, and as slow. */
export function largeFile(c: Context, { clock }: Pick<ServiceParts, "clock">) {
  const { mb, seconds } = bigFile.parse(c.req.query());
  const length = Math.round(mb * megabyte);
  // At least one step per megabyte and ten per second: 20 MB in 20 s make 200 steps of 100 ms.
  const steps = Math.ceil(Math.max(mb, seconds * 10));
  let sent = 0;
  const body = new ReadableStream<Uint8Array>({
    async pull(controller) {
      await new Promise<void>((resolve) => clock.after((seconds * 1000) / steps, resolve));
      // Parts are rounded up, so the last one is cut to what remains and the sum meets the
      // announced length.
      const part = Math.min(Math.ceil(length / steps), length - sent);
      sent += part;
      controller.enqueue(new Uint8Array(part));
      if (sent === length) controller.close();
    },
  });
  return c.body(body, 200, {
    "Content-Type": "application/octet-stream",
    "Content-Length": String(length),
  });
}
