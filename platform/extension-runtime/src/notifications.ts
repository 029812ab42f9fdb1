import type { DesktopHost } from "../../desktop/contract.ts";
import type { RunningExtension } from "./running-extension.ts";

interface NotificationOptions {
  title?: string;
  message?: string;
}

interface Notice {
  options: NotificationOptions;
  close(): void;
}

/** `chrome.notifications`. The system shows their titles and texts. */
export class Notifications {
  private readonly shown = new WeakMap<RunningExtension, Map<string, Notice>>();

  constructor(private readonly host: DesktopHost) {}

  call(extension: RunningExtension, method: string, values: unknown[]): unknown {
    const shown = this.shown.get(extension) ?? new Map<string, Notice>();
    this.shown.set(extension, shown);
    const [first] = values;
    const isNamed = typeof first === "string";
    const options = ((isNamed ? values[1] : (first ?? values[1])) ?? {}) as NotificationOptions;
    const known = shown.get(String(first));
    switch (method) {
      case "create": {
        const id = isNamed && first ? first : crypto.randomUUID();
        this.show(extension, shown, id, options);
        return id;
      }
      case "update":
        if (known) this.show(extension, shown, String(first), { ...known.options, ...options });
        return known !== undefined;
      case "clear":
        shown.delete(String(first));
        known?.close();
        return known !== undefined;
      case "getAll":
        return Object.fromEntries(Array.from(shown.keys(), (id) => [id, true]));
      case "getPermissionLevel":
        return "granted";
    }
    throw new Error(`chrome.notifications.${method} is not available`);
  }

  /** In place of that with the same name. */
  private show(
    extension: RunningExtension,
    shown: Map<string, Notice>,
    id: string,
    options: NotificationOptions,
  ) {
    const former = shown.get(id);
    const { name } = extension.source;
    const { title = name, message: body = "" } = options;
    const close = this.host.system.notify({
      // Else it could pass for one of the program.
      title: [...new Set([name, title])].join(": "),
      body,
      onClick: () => {
        extension.noteCall();
        extension.tell("notifications.onClicked", [id]);
      },
      onClose: () => {
        if (shown.get(id) !== notice) return;
        shown.delete(id);
        extension.tell("notifications.onClosed", [id, true]);
      },
    });
    const notice = { options, close };
    shown.set(id, notice);
    former?.close();
  }
}
