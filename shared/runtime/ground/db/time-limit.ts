export type Timed<T> = { isLate: true } | { isLate: false; value: T };

/** Waits for a promise no longer than the limit; a failure within it is the caller's. */
export async function waitAtMost<T>(limitMs: number, promise: Promise<T>): Promise<Timed<T>> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const late = new Promise<{ isLate: true }>((resolve) => {
    timer = setTimeout(() => resolve({ isLate: true }), limitMs);
  });
  try {
    return await Promise.race([promise.then((value) => ({ isLate: false as const, value })), late]);
  } finally {
    clearTimeout(timer);
  }
}
