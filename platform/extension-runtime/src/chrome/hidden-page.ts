type Call = (type: string, values: unknown[]) => Promise<unknown>;

/** An extension's hidden page lies in a frame of another page. There Chromium closes nothing, and copies only after a press. */
export function followHiddenPage(call: Call) {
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
