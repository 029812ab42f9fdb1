/**
 * Scripts of a page itself have no way to the runtime. One beside them (`runRelay`) hands them a port, whichever of the two
 * is there first.
 */
export function findPort(use: (port: MessagePort) => void) {
  const take = (event: MessageEvent) => {
    const [port] = event.ports;
    if (event.source !== window || event.data !== "runtime-port" || !port) return;
    event.stopImmediatePropagation();
    removeEventListener("message", take);
    use(port);
  };
  addEventListener("message", take);
  const ask = () => dispatchEvent(new Event("runtime-port-wanted"));
  addEventListener("runtime-port-there", ask);
  ask();
}

/** Runs beside the page from its source text. */
export function runRelay() {
  const scope = globalThis as unknown as {
    callProgram(text: string): void;
    receive(text: string): void;
  };
  const { port1, port2 } = new MessageChannel();
  port1.onmessage = ({ data }) => scope.callProgram(data);
  scope.receive = (text) => port1.postMessage(text);
  addEventListener(
    "runtime-port-wanted",
    () => postMessage("runtime-port", location.origin, [port2]),
    { once: true },
  );
  dispatchEvent(new Event("runtime-port-there"));
}
