import { existsSync, realpathSync } from "node:fs";
import { dirname } from "node:path";
import type { Row } from "#shared/sync/schema.ts";
import type { ServiceParts } from "../parts.ts";
import { type AppComponent, runnableComponents } from "./app-config.ts";

export interface KnownApp {
  id: string;
  spaceId: string;
  name: string;
  /** Where its checkout lies. */
  computerId: string | null;
  /** The checkout; null when it is gone. */
  folder: string | null;
  checkoutPath: string;
  components: AppComponent[];
}

type Parts = Pick<ServiceParts, "containers" | "rows">;

/** Null for what is no app, or is in the trash. */
export function findApp(parts: Parts, itemId: string): KnownApp | null {
  const item = parts.rows.read("drive_items", itemId);
  if (item?.type !== "app" || item.deleted_at !== null) return null;
  return {
    id: itemId,
    spaceId: String(item.space_id),
    name: item.name ?? "",
    computerId: item.checkout_computer_id || null,
    folder: checkoutOf(parts, item),
    checkoutPath: item.checkout_path ?? "",
    components: runnableComponents(item.app_config),
  };
}

/** Members can write where it lies, and what lies further down on the disk may be something else. */
function checkoutOf({ containers }: Parts, item: Row<"drive_items">): string | null {
  if (!item.checkout_computer_id) return null;
  const folder = containers.find(String(item.space_id), item.id)?.folder;
  // The disk of a removed computer is not made anew by the question.
  const disk = containers.computerHome(item.checkout_computer_id);
  if (!folder || !existsSync(folder) || !existsSync(disk)) return null;
  return dirname(dirname(folder)) === realpathSync(disk) ? folder : null;
}
