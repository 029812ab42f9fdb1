const maxWaitMs = 500;

/** How long the page works on its next frame. Nobody sees a page without one. */
export function timeNextFrame(): Promise<number> {
  return new Promise((resolve) => {
    setTimeout(resolve, maxWaitMs, 0);
    requestAnimationFrame((startedAt) => {
      const { port1, port2 } = new MessageChannel();
      // It comes once the frame is done.
      port1.onmessage = () => {
        port1.close();
        resolve(performance.now() - startedAt);
      };
      port2.postMessage(null);
    });
  });
}
