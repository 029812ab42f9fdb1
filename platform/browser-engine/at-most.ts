/** Null when it takes longer. */
export async function atMost<Value>(limitMs: number, work: Promise<Value>): Promise<Value | null> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const tooLate = new Promise<null>((resolve) => {
    timer = setTimeout(() => resolve(null), limitMs);
  });
  return Promise.race([work, tooLate]).finally(() => clearTimeout(timer));
}
