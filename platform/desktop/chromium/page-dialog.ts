/** What a page asks by `alert`, `confirm` or `prompt`; it stands still until the answer. */
export interface DialogEvent extends Event {
  messageType: "alert" | "confirm" | "prompt";
  messageText: string;
  dialog: { ok(text?: string): void; cancel(): void };
}

/**
 * Runs in the host page and gives it `showPageDialog`: Chromium would answer the page by itself, and
 * nobody would see the question. The dialog lies above all frames of the window.
 */
export function installPageDialogs() {
  const style = `
    dialog.ask { box-sizing: border-box; width: 400px; margin-top: 60px; padding: 16px; border: 0;
      border-radius: 10px; font: 13px/20px system-ui, sans-serif; 
      color-scheme: var(--page-scheme, light dark);
      color: light-dark(#222, #eee); background: light-dark(#fff, #2a2a2a);
      box-shadow: 0 8px 30px #0006 }
    .ask p { max-height: 300px; margin: 0 0 12px; overflow: auto; white-space: pre-wrap;
      overflow-wrap: anywhere }
    .ask input { box-sizing: border-box; width: 100%; margin-bottom: 12px; font: inherit }
    .ask footer { display: flex; justify-content: flex-end; gap: 8px }
    .ask button { min-width: 72px; font: inherit }
  `;
  const element = <Name extends keyof HTMLElementTagNameMap>(name: Name, text = "") => {
    const made = document.createElement(name);
    made.textContent = text;
    return made;
  };

  /** Frames that have asked before. One that never stops would keep the user from the whole window. */
  const known = new WeakSet<HTMLElement>();
  const silenced = new WeakSet<HTMLElement>();

  const showPageDialog = (frame: HTMLElement, event: DialogEvent) => {
    event.preventDefault();
    if (silenced.has(frame)) return event.dialog.cancel();
    const layer = element("dialog");
    layer.className = "ask";
    const text = element("input");
    const confirm = element("button", "OK");
    const cancel = element("button", "Cancel");
    const footer = element("footer");
    footer.append(...(event.messageType === "alert" ? [confirm] : [cancel, confirm]));
    if (known.has(frame)) {
      const silence = element("button", "Don't ask again");
      silence.addEventListener("click", () => {
        silenced.add(frame);
        layer.close();
      });
      footer.prepend(silence);
    }
    known.add(frame);
    layer.append(element("style", style), element("p", event.messageText));
    if (event.messageType === "prompt") layer.append(text);
    layer.append(footer);

    let isConfirmed = event.messageType === "alert";
    const agree = () => {
      isConfirmed = true;
      layer.close();
    };
    confirm.addEventListener("click", agree);
    cancel.addEventListener("click", () => layer.close());
    // After a press beside the buttons none of them has the keyboard.
    layer.addEventListener("keydown", ({ key, target }) => {
      if (key === "Enter" && !(target instanceof HTMLButtonElement)) agree();
    });
    // Escape closes the dialog by itself.
    layer.addEventListener("close", () => {
      layer.remove();
      frame.focus();
      if (isConfirmed) event.dialog.ok(text.value);
      else event.dialog.cancel();
    });
    // Its next document may ask anew.
    frame.addEventListener("loadcommit", () => silenced.delete(frame), { once: true });
    // Nobody waits for an answer any more.
    for (const name of ["loadcommit", "removed"]) {
      frame.addEventListener(name, () => layer.close(), { once: true });
    }
    document.body.append(layer);
    layer.showModal();
    (event.messageType === "prompt" ? text : confirm).focus();
  };
  Object.assign(globalThis, { showPageDialog });
}
