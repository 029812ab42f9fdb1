import { when } from "mobx";
import { pageBuild } from "../../../sync/page-build.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { hasInteractivePanel } from "../../ground/overlay/overlay-client.ts";
import { hasUnstoredWork } from "../../ground/page/unstored-work.ts";
import { safeSessionStorage } from "../../ground/storage/page-storage.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";

/** The newest build of the service for which this tab has loaded its page anew. */
const storageKey = "tovane:renewed-for";

/** Who thinks about the next word for so long is still writing. */
const restMs = 10_000;

const lookMs = 1000;

/** What is typed into a terminal or another computer's screen is no input of the page. */
const signsOfUse = ["input", "keydown", "pointerdown"] as const;

/** Whether something would go with the page that is nowhere else. */
export function wouldLose({ unsent }: AppRuntime): boolean {
  return unsent.isAtRisk || hasUnstoredWork();
}

/**
 * A tab that the browser brings back has the client of before an update, as no browser asks for such pages anew. Once the
 * service has answered, an older page does, as soon as nobody writes in it. Only the first answer counts: a page that stays
 * open over an update goes on.
 */
export function renewOldPage(runtime: AppRuntime): Disposer {
  const { syncStatus, unsent } = runtime;
  // The user may have begun before anybody listened.
  let usedAt = isUntouched() ? -restMs : performance.now();
  const noteUse = () => {
    usedAt = performance.now();
  };
  const isInUse = () =>
    performance.now() - usedAt < restMs ||
    hasInteractivePanel() ||
    runtime.audio.isRecordingSessionVisible ||
    runtime.audio.isTranscribing ||
    wouldLose(runtime);

  let timer: ReturnType<typeof setTimeout> | undefined;
  const renewAtRest = async (build: number) => {
    if (!isInUse()) await unsent.flush();
    // Nobody knows what is written in the page of an app, nor whether that was sent. So this page goes on.
    if (document.activeElement?.localName === "iframe" && !isUntouched()) return;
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
  for (const sign of signsOfUse) window.addEventListener(sign, noteUse, { capture: true });
  return () => {
    for (const sign of signsOfUse) window.removeEventListener(sign, noteUse, { capture: true });
    stopWaiting();
    clearTimeout(timer);
  };
}

/** Also the pages in its frames. Some browsers don't tell. */
function isUntouched(): boolean {
  return navigator.userActivation?.hasBeenActive === false;
}
