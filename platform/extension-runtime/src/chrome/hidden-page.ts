import { backgroundPath } from "../protocol.ts";

type Call = (type: string, values: unknown[]) => Promise<unknown>;

/** An extension's hidden page lies in a frame of another page. There Chromium closes nothing, and copies only after a press. */
export function followHiddenPage(call: Call) {
  // The worker is none of those that Chromium knows here. Its own page hands on what it gets.
  const active = {
    postMessage(message: unknown, options: Transferable[] | StructuredSerializeOptions = []) {
      const { transfer = [] } = Array.isArray(options) ? { transfer: options } : options;
      const frames = Array.from({ length: parent.length }, (_, index) => parent[index] as Window);
      frames.find(isOfWorker)?.postMessage(message, location.origin, transfer);
    },
  };
  Object.defineProperty(navigator.serviceWorker, "ready", { value: Promise.resolve({ active }) });
  window.close = () => void call("offscreen.closeDocument", []);
  const execute = document.execCommand.bind(document);
  document.execCommand = (command, ...rest) => {
    if (command.toLowerCase() !== "copy") return execute(command, ...rest);
    const text = textToCopy();
    // Most close the page right after.
    if (text) void call("offscreen.copy", [text]);
    return text !== "";
  };
}

function isOfWorker({ location }: Window): boolean {
  try {
    return location.pathname === backgroundPath;
  } catch {
    // It belongs to another extension.
    return false;
  }
}

/** What listeners put there comes before what is selected. */
function textToCopy(): string {
  const field = document.activeElement;
  const clipboardData = new DataTransfer();
  const event = new ClipboardEvent("copy", { clipboardData, bubbles: true, cancelable: true });
  if (!(field ?? document).dispatchEvent(event)) return clipboardData.getData("text/plain");
  const isField = field instanceof HTMLTextAreaElement || field instanceof HTMLInputElement;
  if (!isField) return String(getSelection());
  return field.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? undefined);
}
