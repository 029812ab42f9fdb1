import { action, observable, observableRef, reaction, when } from "mobx";
import type { PanelRect } from "../../../types/overlay.ts";
import { Disposers } from "../../ground/stores/disposers.ts";

type ToolbarPanel = "menu" | "siteInfo" | "downloads" | "extensions" | "incognitoInfo" | "adblock";

interface ToolbarUser {
  seesTab(): boolean;
  isInPage(): boolean;
  /** The address that the page has. */
  url(): string;
}

/** The panels at the toolbar of a page, of which one is open at most. */
export class ToolbarPanels {
  @observable accessor open: ToolbarPanel | null = null;
  /** Where the open one lies, if that is not at its button. */
  @observableRef accessor anchor: PanelRect | null = null;
  /** Of the open one. */
  private readonly disposers = new Disposers();

  constructor(private readonly user: ToolbarUser) {}

  dispose() {
    this.disposers.dispose();
  }

  /** Null closes the open one. */
  @action show(panel: ToolbarPanel | null, anchor: PanelRect | null = null) {
    this.disposers.dispose();
    this.open = panel;
    this.anchor = anchor;
    if (panel) this.followUser(panel);
  }

  hide(panel: ToolbarPanel) {
    if (this.open === panel) this.show(null);
  }

  /** A panel goes when the user does: to another tab, into the page, or from the site that it is about. */
  private followUser(panel: ToolbarPanel) {
    const { user } = this;
    const isAboutSite = panel === "siteInfo" || panel === "adblock";
    const close = () => this.show(null);
    this.disposers.add(
      when(() => !user.seesTab(), close),
      reaction(() => isAboutSite && user.url(), close),
      reaction(
        () => user.isInPage(),
        (isInPage) => isInPage && close(),
      ),
    );
  }
}
