/*
 * Runs the extension toolbar and the install dialog against a made-up tab that keeps its state in
 * MobX. The components read the tab's fields and call its methods; pinning and site access really
 * change the list, while opening a popup or a context menu only writes to the log. An install goes
 * from offered to installing to failed, and a second confirmation from there ends with the dialog
 * gone. The timing is faked with a timer.
 */
import { action, observable, observableRef } from "mobx";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import styled from "styled-components";
import type {
  ExtensionAction,
  ExtensionInstallState,
} from "#shared/runtime/browser/extensions/browser-extensions-layer.ts";
import type { SiteAccessMode } from "#shared/types/extensions.ts";
import type { PanelRect } from "#shared/types/overlay.ts";
import { Button } from "../../components/button/button.tsx";
import { TextInput } from "../../components/field/text-input.ts";
import { ExtensionInstallDialog } from "../../tabs/browser/toolbar/extensions/extension-install-dialog.tsx";
import { ExtensionToolbarActions } from "../../tabs/browser/toolbar/extensions/extension-toolbar-actions.tsx";
import type { TabWithExtensions } from "../../tabs/browser/toolbar/extensions/tab-with-extensions.ts";
import { gallery } from "../gallery-state.ts";
import { samplePicture } from "../sample-picture.ts";
import { type GallerySection, Sample } from "../section.tsx";

/**
 * `satisfies` checks the fields without widening them to optional ones, so the spreads below still
 * yield complete actions.
 */
const sample = {
  iconUrl: null,
  hasPopup: true,
  pinned: true,
  siteAccessMode: "on-click",
  allowedSites: [],
} satisfies Partial<ExtensionAction>;

/**
 * The entries differ where the toolbar may: one has a picture instead of a null icon, and "Keys"
 * has no popup.
 */
const installed: ExtensionAction[] = [
  { ...sample, browserExtensionId: "read", extensionId: "read", title: "Read aloud" },
  {
    ...sample,
    browserExtensionId: "dictionary",
    extensionId: "dictionary",
    title: "Dictionary",
    iconUrl: samplePicture,
  },
  { ...sample, browserExtensionId: "colours", extensionId: "colours", title: "Colours" },
  { ...sample, browserExtensionId: "keys", extensionId: "keys", title: "Keys", hasPopup: false },
  {
    ...sample,
    browserExtensionId: "notes",
    extensionId: "notes",
    title: "Notes beside the page",
  },
];

/**
 * The state before anything is tried. Later steps are copies of it with one field changed, so this
 * object itself stays as it is.
 */
const offered: ExtensionInstallState = {
  extensionId: "weather",
  name: "Weather",
  version: "1.2",
  description: "Tells in the toolbar whether it will rain",
  permissions: ["Know where you are"],
  hostPermissions: ["https://weather.test/*"],
  requiresHostAcknowledgement: true,
  browserTabId: "page",
  loading: false,
  installing: false,
  errorText: null,
};

/** A page with five extensions, of which one has something open beside it. */
class SampleTab implements TabWithExtensions {
  readonly browserTabId = "page";
  readonly incognito = false;
  readonly url = "https://trains.test:4680/timetable";
  @observable accessor extensionsMenuOpen = false;
  @observableRef accessor extensionsMenuAnchor: PanelRect | null = null;
  /**
   * Tracked by reference: only assigning a new array is noticed, not a change within it, which is
   * why `change` builds a new one.
   */
  @observableRef accessor extensionActions = installed;
  @observableRef accessor install: ExtensionInstallState | null = null;
  /**
   * Holds one id or null, so at most one extension counts as open beside the page.
   */
  @observable private accessor besidePage: string | null = "notes";

  /**
   * Anchor and flag are set in one action, so no observer sees the menu open with the previous
   * anchor. Without an argument the anchor becomes null.
   */
  readonly openExtensionsMenu = action((anchor?: PanelRect) => {
    this.extensionsMenuAnchor = anchor ?? null;
    this.extensionsMenuOpen = true;
  });

  /**
   * The anchor is left in place; the next opening overwrites it.
   */
  readonly closeExtensionsMenu = action(() => {
    this.extensionsMenuOpen = false;
  });

  /**
   * Gives a badge to "read" alone; other ids get an empty look.
   */
  readonly actionLooks = {
    lookOf: (id: string) => (id === "read" ? { badge: "7" } : {}),
  };

  /**
   * Arrow functions keep `this` bound to the tab, although the calls are made on this inner
   * object.
   */
  readonly sidePanels = {
    isSidePanelOpenOnTab: (id: string) => this.besidePage === id,
    closeSidePanel: action(() => {
      this.besidePage = null;
    }),
  };

  /**
   * The tab plays its own browser too, so calls made through `tab.browser` end up at the methods
   * below.
   */
  get browser() {
    return this;
  }

  /**
   * Goes by the pin alone; the address has no part in it.
   */
  pinnedExtensionActionsForUrl() {
    return this.extensionActions.filter(({ pinned }) => pinned);
  }

  /**
   * An unknown id counts as not allowed, and so does "on-click". All samples start in that mode,
   * so this is false for each until its site access is changed.
   */
  isExtensionAllowedOnUrl(id: string) {
    const extension = this.extensionActions.find((one) => one.browserExtensionId === id);
    return extension !== undefined && extension.siteAccessMode !== "on-click";
  }

  /**
   * The change is made before the promise is returned, so a caller needn't wait to see it.
   */
  async setExtensionPinned(id: string, pinned: boolean) {
    this.change(id, { pinned });
  }

  async setExtensionSiteAccessMode(id: string, siteAccessMode: SiteAccessMode) {
    this.change(id, { siteAccessMode });
  }

  async toggleExtensionPopup(_tab: string, id: string) {
    gallery.writeLine(`extension: open ${id}`);
  }

  async showExtensionActionContextMenu({ browserExtensionId: id }: { browserExtensionId: string }) {
    gallery.writeLine(`extension: menu of ${id}`);
  }

  /**
   * The timer in `tryInstall` calls this after the original click has ended, so the write needs an
   * action of its own.
   */
  @action setInstall(install: ExtensionInstallState | null) {
    this.install = install;
  }

  /** The second try succeeds. */
  tryInstall({ errorText }: ExtensionInstallState) {
    // Starting again from `offered` also clears the error of an earlier try while this one runs.
    this.setInstall({ ...offered, installing: true });
    // `errorText` is the one the dialog had when confirmed, not the current one, which was just
    // cleared. First try: it is null, so an error is set after a second. Second try: it holds that
    // error, so the install becomes null and the dialog goes.
    const end = () =>
      this.setInstall(
        errorText ? null : { ...offered, errorText: "Extension install is unavailable." },
      );
    setTimeout(end, 1000);
  }

  /**
   * Only the matching extension gets a new object; the others keep theirs. An unknown id changes
   * no entry.
   */
  @action private change(id: string, fields: Partial<ExtensionAction>) {
    this.extensionActions = this.extensionActions.map((extension) =>
      extension.browserExtensionId === id ? { ...extension, ...fields } : extension,
    );
  }
}

const Toolbar = styled.div`
  display: flex;
  align-items: center;
  gap: 4px;
  width: 600px;
  max-width: 100%;
  overflow: hidden;
  resize: horizontal;

  input {
    flex: 1;
    min-width: 280px;
  }
`;

/**
 * Has to be an observer, since it reads `tab.install` to decide whether the dialog is there.
 */
const Content = observer(function Content() {
  // One tab for the life of the section; making it at each render would throw away pins and the
  // install under way.
  const [tab] = useState(() => new SampleTab());
  const { install } = tab;
  return (
    <>
      <Sample name="ExtensionToolbarActions">
        <Toolbar data-browser-toolbar="">
          <TextInput aria-label="Address" readOnly value={tab.url} />
          <ExtensionToolbarActions tab={tab} />
        </Toolbar>
      </Sample>
      <Sample name="ExtensionInstallDialog">
        <Button onClick={() => tab.setInstall(offered)}>Add an extension</Button>
        {install && (
          <ExtensionInstallDialog
            state={install}
            onCancel={() => tab.setInstall(null)}
            onConfirm={() => tab.tryInstall(install)}
          />
        )}
      </Sample>
    </>
  );
});

export const section: GallerySection = { title: "Extensions", Content };
