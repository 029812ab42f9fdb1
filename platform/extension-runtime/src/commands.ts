import type { ExtensionCommand } from "../../../shared/types/extensions.ts";
import type { RunningExtension } from "./running-extension.ts";

/** What a manifest says of a command. */
export interface DeclaredCommand {
  description?: string;
  suggested_key?: { default?: string; linux?: string };
}

/** What the user can do with an extension by keys. */
export function commandsOf({ source, shortcuts }: RunningExtension): ExtensionCommand[] {
  return Object.entries(source.manifest.commands ?? {}).map(
    ([name, { description = "", suggested_key: { linux, default: usual } = {} }]) => ({
      name,
      description,
      shortcut: shortcuts[name] ?? linux ?? usual ?? "",
    }),
  );
}
