import { primaryUpdateAction, updateActionLabel, updateStatusText } from "../list/update-texts.ts";
import type { UpdatesStore } from "./updates-store.ts";

/** What a view says of the program's updates, and the next step that it offers. */
export interface UpdateStatus {
  title: string;
  tone: "neutral" | "info" | "success" | "danger";
  /** Null where nothing is known of it. */
  version: string | null;
  /** Of the last failure, to be copied. */
  errorDetails: string | null;
  /** Null where nothing can be installed. */
  action: { label: string; isDisabled: boolean; run(): Promise<unknown> } | null;
}

const tones: Partial<Record<UpdatesStore["phase"], UpdateStatus["tone"]>> = {
  available: "info",
  downloading: "info",
  downloaded: "success",
  error: "danger",
};

/** Observable. These texts stand apart from the store, which is part of each start. */
export function updateStatusOf(updates: UpdatesStore): UpdateStatus {
  const { activeInstaller, phase } = updates;
  return {
    title: updateStatusText(activeInstaller ?? { phase }),
    tone: tones[phase] ?? "neutral",
    version: versionOf(updates),
    errorDetails: activeInstaller?.lastErrorDetails ?? null,
    action: activeInstaller && {
      label: activeInstaller.applyActionLabel ?? updateActionLabel(activeInstaller),
      isDisabled: activeInstaller.isApplying || phase === "checking" || phase === "downloading",
      run: () => runNextStep(updates),
    },
  };
}

/** The store's own steps where it has them: a subclass may have more to do then. */
async function runNextStep(updates: UpdatesStore): Promise<unknown> {
  switch (primaryUpdateAction(updates.phase)) {
    case "download":
      return updates.activeInstaller?.downloadUpdate();
    case "apply":
      return updates.applyUpdate();
    default:
      return updates.checkForUpdates();
  }
}

function versionOf({ installedVersion, installedBuild }: UpdatesStore): string | null {
  if (!installedVersion || !installedBuild) return installedVersion ?? installedBuild;
  return `${installedVersion} (${installedBuild})`;
}
