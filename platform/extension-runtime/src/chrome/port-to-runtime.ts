/**
 * Scripts of a page itself have no way to the runtime. One beside them (`runRelay`) hands them a port, whichever of the two
 * is there first. A site may have one to each of several extensions.
 */
export function findPort(use: (port: MessagePort) => void, extensionId = "") {
  const name = `runtime-port${extensionId}`;
  const take = (event: MessageEvent) => {
    const [port] = event.ports;
    if (event.source !== window || event.data !== name || !port) return;
    event.stopImmediatePropagation();
    removeEventListener("message", take);
    use(port);
  };
  addEventListener("message", take);
  const ask = () => dispatchEvent(new Event(`${name}-wanted`));
  addEventListener(`${name}-there`, ask);
  ask();
}

/**
 * Runs beside the page from its source text. The mark before each word tells whether the user has just pressed something in
 * the page, whose own scripts can't write one.
 */
export function runRelay(extensionId = "") {
  const name = `runtime-port${extensionId}`;
  const scope = globalThis as unknown as {
    callProgram(text: string): void;
    receive(text: string): void;
  };
  const { port1, port2 } = new MessageChannel();
  port1.onmessage = ({ data }) => {
    const mark = navigator.userActivation.isActive ? "+" : "-";
    scope.callProgram(mark + data);
  };
  scope.receive = (text) => port1.postMessage(text);
  addEventListener(`${name}-wanted`, () => postMessage(name, location.origin, [port2]), {
    once: true,
  });
  dispatchEvent(new Event(`${name}-there`));
}
