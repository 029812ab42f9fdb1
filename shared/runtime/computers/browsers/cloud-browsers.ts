import { compareShallow } from "mobx";
import { narrowed } from "../../ground/stores/narrowed.ts";
import type { BrowserProfileRow } from "../list/computer-settings-store.ts";
import { cloudBrowser } from "./browser-providers.ts";
import { ListedBrowsers } from "./listed-browsers.ts";

/** The browsers of the open space that run on no machine of it. */
export class CloudBrowsers extends ListedBrowsers {
  get profiles(): readonly BrowserProfileRow[] {
    const { computerSettings } = this.panel.runtime;
    return narrowed(
      () => computerSettings.browserProfiles.filter(({ provider }) => provider === cloudBrowser),
      compareShallow,
    );
  }
}
