import type {
  BrowserErrorCode,
  BrowserResult,
  CancelReason,
} from "#shared/types/browser-engine.ts";
import type { OperationContext } from "./contract.ts";

/** An operation that can't be done; its caller gets code and message. */
export class Refusal extends Error {
  constructor(
    readonly code: BrowserErrorCode,
    message: string,
  ) {
    super(message);
  }
}

/** Chromium's number for a load that `stop` or another one has ended. */
export const aborted = -3;

const cancelled: Record<CancelReason, string> = {
  provider_cancelled: "The operation was cancelled",
  tab_closed: "The tab has been closed",
  navigation: "The tab was led to another page",
};

export function cancellation(reason: CancelReason): Refusal {
  return new Refusal("cancelled", cancelled[reason] ?? cancelled.provider_cancelled);
}

/** Another load came first, `stop` did, or the site has sent nothing to show. */
export function notArrived(): Refusal {
  return new Refusal(
    "cancelled",
    "No page came from there. It may be a file, or another load came first.",
  );
}

/** Work without a value answers none. */
// biome-ignore lint/suspicious/noConfusingVoidType: so functions without a value are typed
export type Answered<Value> = Promise<BrowserResult<[Value] extends [void] ? undefined : Value>>;

/** Ends with the work, or as soon as its caller has no more use for it. */
export async function answer<Value>(
  { signal }: Pick<OperationContext, "signal">,
  work: () => Value | Promise<Value>,
): Answered<Value> {
  let cancel = () => {};
  const isCancelled = new Promise<never>((_, reject) => {
    cancel = () => reject(cancellation(signal?.reason));
  });
  isCancelled.catch(() => {});
  signal?.addEventListener("abort", cancel);
  try {
    signal?.throwIfAborted();
    const value = await Promise.race([work(), isCancelled]);
    return { ok: true, value } as Awaited<Answered<Value>>;
  } catch (error) {
    return failureOf(signal?.aborted ? cancellation(signal.reason) : error);
  } finally {
    signal?.removeEventListener("abort", cancel);
  }
}

export function failureOf(error: unknown): Extract<BrowserResult, { ok: false }> {
  const code = error instanceof Refusal ? error.code : "failed";
  return { ok: false, code, message: error instanceof Error ? error.message : String(error) };
}
