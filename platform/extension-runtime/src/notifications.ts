import type { DesktopHost } from "../../desktop/contract.ts";
import type { RunningExtension } from "./running-extension.ts";

interface NotificationOptions {
  title?: string;
  message?: string;
}

/** `chrome.notifications`. The system shows them, and tells of clicks alone. */
export class Notifications {
  private readonly shown = new WeakMap<RunningExtension, Set<string>>();

  constructor(private readonly host: DesktopHost) {}

  call(extension: RunningExtension, method: string, values: unknown[]): unknown {
    const shown = this.shown.get(extension) ?? new Set<string>();
    this.shown.set(extension, shown);
    const [first] = values;
    const isNamed = typeof first === "string";
    switch (method) {
      case "create": {
        const id = isNamed && first ? first : crypto.randomUUID();
        const options = (isNamed ? values[1] : (first ?? values[1])) as NotificationOptions;
        const { title = extension.source.name, message: body = "" } = options ?? {};
        const onClick = () => extension.tell("notifications.onClicked", [id]);
        this.host.system.notify({ title, body, onClick });
        shown.add(id);
        return id;
      }
      case "clear":
        return shown.delete(String(first));
      case "update":
        return false;
      case "getAll":
        return Object.fromEntries(Array.from(shown, (id) => [id, true]));
      case "getPermissionLevel":
        return "granted";
    }
    throw new Error(`chrome.notifications.${method} is not available`);
  }
}
