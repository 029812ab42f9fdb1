import { when } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import { LatePart } from "../../ground/stores/late-part.ts";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";
import type { AmbientStore } from "./ambient-store.ts";
import { holdVoiceKey } from "./hold-voice-key.ts";

/** The voice assistant of the desktop program. A start only binds its key. */
export class DesktopAmbientStore implements RuntimeModule {
  private readonly assistant: LatePart<AmbientStore>;
  private readonly disposers = new Disposers();

  constructor(private readonly runtime: AppRuntime) {
    this.assistant = new LatePart(async () => {
      const window = globalThis.window.tovane?.ambient;
      if (import.meta.env.AMBIENT_OVERLAY_ENABLED && window) {
        const { AmbientOverlayStore } = await import("./overlay/ambient-overlay-store.ts");
        return new AmbientOverlayStore(runtime, window);
      }
      const { AmbientStore } = await import("./ambient-store.ts");
      return new AmbientStore(runtime);
    });
  }

  init() {
    const { panes, session, shortcut } = this.runtime;
    const isReady = () => session.isLoggedInAsUser && panes.openScope !== null;
    const isCovered = () => panes.isCovered || shortcut.hasOverlay;
    this.disposers.add(
      holdVoiceKey({
        press: () => isReady() && !isCovered() && this.ask((assistant) => assistant.pressKey()),
        release: () => void this.ask((assistant) => assistant.releaseKey()),
      }),
      // It has to be there when there is no network, and takes up what was said to an earlier page.
      when(isReady, () => this.assistant.openWhenIdle()),
    );
  }

  close() {
    this.disposers.dispose();
    this.assistant.close();
  }

  private ask(act: (assistant: AmbientStore) => void): true {
    const { toast } = this.runtime;
    this.assistant.open().then(act, (error: Error) => toast.error(error.message));
    return true;
  }
}
