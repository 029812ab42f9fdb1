import { APP_VERSION } from "../../../build-settings/build-settings.ts";
import { UpdatesStore } from "../../computers/updates/updates-store.ts";

/** A browser has nothing to install: a reload brings the newest pages. */
export class WebUpdatesStore extends UpdatesStore {
  override init() {
    this.setInstalledInfo({ installedVersion: APP_VERSION });
    super.init();
  }
}
