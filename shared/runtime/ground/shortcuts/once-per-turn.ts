/** A function that runs the task at the end of the turn, once for all calls until then. */
export function oncePerTurn(task: () => void): () => void {
  let isPending = false;
  return () => {
    if (isPending) return;
    isPending = true;
    queueMicrotask(() => {
      isPending = false;
      task();
    });
  };
}
