import { when } from "mobx";
import { pageBuild } from "../../../sync/page-build.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { hasInteractivePanel } from "../../ground/overlay/overlay-client.ts";
import { safeSessionStorage } from "../../ground/storage/page-storage.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";

/** The newest build of the service for which this tab has loaded its page anew. */
const storageKey = "tovane:renewed-for";

/** Who thinks about the next word for so long is still writing. */
const restMs = 10_000;

const lookMs = 1000;

/** Whether something would go with the page that is nowhere else. */
export function wouldLose({ drive, unsent }: AppRuntime): boolean {
  return unsent.isAtRisk || drive.tree?.uploads.isUploading === true;
}

/**
 * A tab that the browser brings back has the client of before an update, as no browser asks for such pages anew. Once the
 * service has answered, an older page does, as soon as nobody writes in it. Only the first answer counts: a page that stays
 * open over an update goes on.
 */
export function renewOldPage(runtime: AppRuntime): Disposer {
  const { syncStatus, unsent } = runtime;
  // The user may have begun before anybody listened.
  let writtenAt = navigator.userActivation?.hasBeenActive === false ? -restMs : performance.now();
  const noteWriting = () => {
    writtenAt = performance.now();
  };
  const isInUse = () => {
    // Nobody hears what is written in the page of an app.
    const isInFrame = document.hasFocus() && document.activeElement?.localName === "iframe";
    const isWriting = isInFrame || performance.now() - writtenAt < restMs;
    return (
      isWriting ||
      hasInteractivePanel() ||
      runtime.audio.isRecordingSessionVisible ||
      wouldLose(runtime)
    );
  };

  let timer: ReturnType<typeof setTimeout> | undefined;
  const renewAtRest = async (build: number) => {
    if (!isInUse()) await unsent.flush();
    if (isInUse()) {
      timer = setTimeout(renewAtRest, lookMs, build);
      return;
    }
    safeSessionStorage.set(storageKey, String(build));
    // Without this note it would load for ever.
    if (safeSessionStorage.get(storageKey) === String(build)) location.reload();
  };
  const stopWaiting = when(
    () => syncStatus.serviceBuild !== undefined,
    () => {
      const { serviceBuild = 0 } = syncStatus;
      const known = Math.max(pageBuild(), Number(safeSessionStorage.get(storageKey)));
      if (pageBuild() && known < serviceBuild) void renewAtRest(serviceBuild);
    },
  );
  window.addEventListener("input", noteWriting, { capture: true });
  return () => {
    window.removeEventListener("input", noteWriting, { capture: true });
    stopWaiting();
    clearTimeout(timer);
  };
}
