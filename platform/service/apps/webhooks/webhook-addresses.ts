import { randomBytes } from "node:crypto";
import type { ServiceParts } from "../../parts.ts";
import { type AppComponent, webhooksOf } from "../app-config.ts";

export const webhooksPath = "/hooks";

/** A process of an app, which stays the same from release to release. */
export interface CalledProcess {
  itemId: string;
  name: string;
}

/** Gives each process an address that nobody can guess. Whoever knows it may call the process. */
export class WebhookAddresses {
  constructor(private readonly parts: Pick<ServiceParts, "database" | "settings">) {}

  of({ itemId, name }: CalledProcess): string {
    const { database, settings } = this.parts;
    const key = randomBytes(24).toString("base64url");
    database.run("INSERT OR IGNORE INTO webhook_keys VALUES (?, ?, ?)", [key, itemId, name]);
    const sql = "SELECT key FROM webhook_keys WHERE item_id = ? AND component_name = ?";
    const [known] = database.all(sql, [itemId, name]);
    return `${settings.url}${webhooksPath}/${known?.key}`;
  }

  /** A line for each process that can be called. Of a draft, `published` is what answers in its place. */
  linesOf(itemId: string, components: AppComponent[], published: AppComponent[] = []): string[] {
    return components.flatMap((part) => {
      if (!callableProcess(components, part.name)) return [];
      const paths = webhooksOf(part).map(({ path }) => path);
      const behind =
        paths.length > 1 ? `, followed by one of these paths: ${paths.join(", ")}` : "";
      const other = callableProcess(published, part.name)
        ? ". The published version answers there, and not this draft"
        : "";
      return [`${part.name} is called at ${this.of({ itemId, name: part.name })}${behind}${other}`];
    });
  }

  find(key: string): CalledProcess | null {
    const sql = "SELECT item_id AS itemId, component_name AS name FROM webhook_keys WHERE key = ?";
    return (this.parts.database.all(sql, [key])[0] as unknown as CalledProcess | undefined) ?? null;
  }
}

/** The process of this name, if other programs can call it. */
export function callableProcess(
  components: AppComponent[],
  name: string,
): AppComponent | undefined {
  return components.find((part) => {
    return part.type === "process" && part.name === name && webhooksOf(part).length > 0;
  });
}
