/*
 * Answers one call of the client with whether 1Password is there both as a desktop app and as a
 * loaded extension, and if not, which of the two is missing. The app is looked for on disk first,
 * and without it the extension is not looked up.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { toError } from "#shared/to-error.ts";
import type { Shell } from "../shell.ts";

const ONEPASSWORD_EXTENSION_ID = "aeblfdkhhhdcdjpifhhbdiojplfjncoa";

/** Whether the user has the password manager in both places, and so has to introduce them to each other. */
export function registerOnePasswordNudgeIpc(shell: Shell) {
  shell.calls.handle("onepassword:probe-nudge", () => {
    try {
      if (!detectDesktopApp(shell)) return { shouldNudge: false, reason: "no-desktop-app" };
      const isLoaded = shell.browser.partitionForExtensionId(ONEPASSWORD_EXTENSION_ID) !== null;
      return isLoaded ? { shouldNudge: true } : { shouldNudge: false, reason: "no-extension" };
    } catch (error) {
      // A failing probe answers as well, with the error's text in the reason, so the call itself
      // does not reject.
      return { shouldNudge: false, reason: `error:${toError(error).message}` };
    }
  });
}

function detectDesktopApp({ host, environment }: Shell): boolean {
  const { platform, variables } = environment;
  const home = host.app.getPath("home");
  const programFolders = [variables.ProgramFiles, variables.LOCALAPPDATA];
  const places: Record<string, string[]> = {
    darwin: ["/Applications/1Password.app", join(home, "Applications/1Password.app")],
    win32: programFolders.flatMap((folder) => (folder ? [join(folder, "1Password")] : [])),
    linux: ["/opt/1Password", "/usr/bin/1password", "/snap/1password"],
  };
  // One existing path is enough; an unlisted platform has none and counts as without the app.
  return (places[platform] ?? []).some(existsSync);
}
