import { when } from "mobx";
import type { AppRuntime } from "../app-runtime.ts";
import { Disposers } from "../disposers.ts";
import { EmptyModule } from "../runtime-module.ts";

export class UrlIntakePlaceholder extends EmptyModule {
  private readonly disposers = new Disposers();

  constructor(private readonly runtime: AppRuntime) {
    super();
  }

  override close() {
    this.disposers.dispose();
  }

  /** Opens the link once there are panes to open it in, and rows to look it up in. */
  captureLaunchUrl(url: string) {
    const { panes, syncStatus } = this.runtime;
    this.disposers.add(
      when(
        () => panes.openScope !== null && syncStatus.readyForUI,
        () => panes.navigation.smartOpenUrl(url),
      ),
    );
  }
}
